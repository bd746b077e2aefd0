#pragma once

#include <cstdint>

// Decodes the audio of an Ogg file to interleaved floating-point samples, with the channels in the engine's
// order.
class OggAudioReader
{
public:
    static constexpr int64_t FormatChanged = -1000;   // returned by Read; not an error code of any library

    virtual ~OggAudioReader() = default;

    virtual int64_t Frames() = 0;   // -1: unknown
    // Whether a later one of several consecutive streams has other tags than the first, whose tags are read.
    virtual bool HasFurtherTags() = 0;
    // Reads at most this number of frames. Returns how many, 0 at the end, or a negative error of the
    // library. After an error, the next call continues with what follows the damage.
    virtual int64_t Read(float *samples, int64_t frames) = 0;
};
