#pragma once

#include "engine/bases/decoder.h"

// The base class of decoders whose files end with an APE tag. Some programs add ID3 tags around it.
class clApeTaggedDecoder : public clDecoder
{
protected:
    void ReadTags(NTag &tags, XStr &kinds) override;
    bool ChangeTags(const XStr &path, NTag &tags, const XStrList &removed) override;
    bool RemoveTags(const XStr &path) override;
};
