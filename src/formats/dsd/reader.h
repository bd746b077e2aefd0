#pragma once

#include "core/memory.h"
#include "formats/dsd/layout.h"

// Reads the audio of a DSD file as bytes of eight samples, the first one in the highest bit.
class DSDReader
{
public:
    static constexpr uint8_t Idle = 0xAA;   // the pattern for silence

    DSDReader(XMediaFile &file, const DSDLayout &layout) : file_(file), layout_(layout) {}

    int64_t Bytes() const { return (layout_.Samples + 7) / 8; }   // per channel
    // Reads count bytes of each channel from the byte "first" on. They must not exceed Bytes(). Throws
    // std::runtime_error when reading fails.
    std::vector<XMem> Read(int64_t first, int64_t count);

private:
    XMediaFile &file_;
    const DSDLayout &layout_;
    XMem source_;
};
