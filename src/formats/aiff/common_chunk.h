#pragma once

#include "audio/wave_format.h"

#include <string>

// The contents of a COMM chunk: the format of the samples. Only AIFC files tell how they are compressed.
struct CommonChunk {
    static constexpr size_t SmallestSize = 18;

    uint16_t Channels = 0;
    uint32_t Frames = 0;
    uint16_t Bits = 0;
    int64_t SamplesPerSec = 0;   // files may have fractions, the engine has none
    std::string Compression = "NONE";
    std::string CompressionName = "no compression";

    CommonChunk() = default;
    CommonChunk(const XMem &contents, bool isAIFC);   // at least SmallestSize bytes
    CommonChunk(const XWaveFormat &format, uint64_t audioBytes);

    uint16_t GetFormatTag() const;   // 0xFFFF: no samples that we can read
    bool IsLittleEndian() const;
    bool IsUnsigned() const;
    bool IsAIFC() const { return Compression != "NONE"; }
    XMem ToBytes() const;
};
