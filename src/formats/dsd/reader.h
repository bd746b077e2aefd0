#pragma once

#include "core/memory.h"
#include "formats/dsd/layout.h"

// Reads the audio of a DSD file: bytes of eight samples, the first one in the highest bit.
class DSDReader
{
public:
    static constexpr uint8_t Idle = 0xAA;   // silence

    DSDReader(XMediaFile &file, const DSDLayout &layout) : file_(file), layout_(layout) {}

    int64_t Bytes() const { return (layout_.Samples + 7) / 8; }   // of each channel
    // So many bytes of each channel from one on, all of which there are. Throws std::runtime_error.
    std::vector<XMem> Read(int64_t first, int64_t count);

private:
    XMediaFile &file_;
    const DSDLayout &layout_;
    XMem source_;
};
