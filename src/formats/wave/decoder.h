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
    bool WriteTags(const XStr &path, NTag &tags) override;
    bool DeleteTags(const XStr &path, const XStrList &names) override;
};
