#pragma once

#include "formats/wave/reader.h"

// Reads Wave files, including Broadcast Wave and RF64. Their tags are in LIST, bext and ID3 chunks.
class clDecoder_Wave : public clWaveReader
{
public:
    clDecoder_Wave();

protected:
    const DecoderDescription &Describe() const override;
    void ReadTags(NTag &tags, XStr &kinds) override;
    bool ChangeTags(const XStr &path, NTag &tags, const XStrList &removed) override;
    bool RemoveTags(const XStr &path) override;
};
