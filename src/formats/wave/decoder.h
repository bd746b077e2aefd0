#pragma once

#include "formats/wave/reader.h"

// Reads Wave files, Broadcast Wave and RF64 among them. Their tags lie in LIST, bext and ID3 chunks.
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
