#pragma once

#include "engine/bases/decoder.h"

// The base of the decoders whose files end with an APE tag. An ID3v1 tag behind it is read, and stays as it
// is.
class clApeTaggedDecoder : public clDecoder
{
protected:
    void ReadTags(NTag &tags, XStr &kinds) override;
    bool ChangeTags(const XStr &path, NTag &tags, const XStrList &removed) override;
    bool RemoveTags(const XStr &path) override;
};
