#pragma once

#include "engine/bases/decoder.h"

// The base of the decoders whose files end with an APE tag. An ID3v1 tag behind it is read, and stays as it
// is.
class clApeTaggedDecoder : public clDecoder
{
protected:
    void ReadTags(NTag &tags, XStr &kinds) override;
    bool WriteTags(const XStr &path, NTag &tags) override;
    bool DeleteTags(const XStr &path, const XStrList &names) override;
};
