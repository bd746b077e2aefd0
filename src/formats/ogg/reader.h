#pragma once

#include <cstdint>

// The audio of an Ogg file as its codec's library decodes it: interleaved floating-point samples, the
// channels in the engine's order.
class OggAudioReader
{
public:
    static constexpr int64_t FormatChanged = -1000;   // an answer of Read that no library gives

    virtual ~OggAudioReader() = default;

    virtual int64_t Frames() = 0;   // -1: not known
    // Up to so many frames; 0 at the end. A negative answer is the library's error, behind which the next
    // call goes on.
    virtual int64_t Read(float *samples, int64_t frames) = 0;
};
