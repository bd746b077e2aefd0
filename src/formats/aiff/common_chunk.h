#pragma once

#include "audio/wave_format.h"

#include <string>

// The contents of a COMM chunk: the format of the samples. Only AIFC files have the compression type.
struct CommonChunk {
    static constexpr size_t MinSize = 18;

    uint16_t Channels = 0;
    uint32_t Frames = 0;
    uint16_t Bits = 0;
    int64_t SamplesPerSec = 0;   // fractions in the file are ignored
    std::string Compression = "NONE";
    std::string CompressionName = "no compression";

    CommonChunk() = default;
    CommonChunk(const XMem &contents, bool isAIFC);   // requires at least MinSize bytes
    CommonChunk(const XWaveFormat &format, uint64_t audioBytes);

    uint16_t GetFormatTag() const;   // 0xFFFF: unknown compression
    bool IsLittleEndian() const;
    bool IsUnsigned() const;
    bool IsAIFC() const { return Compression != "NONE"; }
    XMem ToBytes() const;
};
