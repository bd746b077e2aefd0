#pragma once

#include <cstddef>
#include <cstdint>

// The parts of an AAC stream, in frames: the encoder's delay, then the audio, then padding.
struct GaplessInfo {
    uint64_t Delay = 0;
    uint64_t Audio = 0;
    uint64_t Padding = 0;
    bool IsHE = false;
};

// An encoder that writes an AAC file. All functions throw std::runtime_error on failure.
class AACOutput
{
public:
    virtual ~AACOutput() = default;

    static constexpr size_t FramesPerPacket = 1024;
    // Adds FramesPerPacket interleaved frames; only the last call may add fewer.
    virtual void Add(const double *samples, size_t frames) = 0;
    virtual GaplessInfo Finish() = 0;
};
