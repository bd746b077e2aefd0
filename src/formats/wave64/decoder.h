#pragma once

#include "formats/wave/reader.h"

// Reads Wave64 files: Wave with 64-bit sizes. Their tags are in a summary list.
class clDecoder_Wave64 : public clWaveReader
{
public:
    clDecoder_Wave64();

protected:
    const DecoderDescription &Describe() const override;
    bool TrustsFact() const override { return true; }
    XStr ShowName(const Chunk &chunk) const override;
    void ReadTags(NTag &tags, XStr &kinds) override;
    bool ChangeTags(const XStr &path, NTag &tags, const XStrList &removed) override;
    bool RemoveTags(const XStr &path) override;
};
