#pragma once

#include "audio/wave_format.h"

#include <cstdio>

// Reads the audio of a WAV file from front to back, so that it can come through a pipe.
class WaveInput
{
public:
    // A program that writes into a pipe can't know the length when it writes the header: ToTheEnd takes
    // everything that comes. Throws std::runtime_error when this is no audio that we can use.
    enum class Extent { AsTheHeaderSays, ToTheEnd };
    WaveInput(std::FILE *file, Extent extent);

    uint32_t Channels() const { return format_->nChannels; }
    uint32_t SampleRate() const { return format_->nSamplesPerSec; }

    // Interleaved samples of full scale 1. Answers the number of frames, fewer than wanted only at the end.
    size_t Read(double *samples, size_t frames);

private:
    void ReadExactly(void *out, size_t bytes);
    void Skip(uint64_t bytes);

    std::FILE *file_;
    XWaveFormat format_;
    uint64_t bytesLeft_ = 0;
    XMem buffer_;
};
