#pragma once

#include "audio/wave_format.h"

#include <cstdio>

// Reads the audio of a WAV file sequentially, so that the file can come through a pipe.
class WaveInput
{
public:
    // A program that writes to a pipe can't know the length when it writes the header. UntilEndOfInput
    // therefore ignores the length in the header. Throws std::runtime_error if the file has no audio in a
    // supported format.
    enum class Length { FromHeader, UntilEndOfInput };
    WaveInput(std::FILE *file, Length length);

    uint32_t Channels() const { return format_->nChannels; }
    uint32_t SampleRate() const { return format_->nSamplesPerSec; }

    // Reads interleaved samples in the range from -1 to 1. Returns the number of frames, which is smaller
    // than requested only at the end.
    size_t Read(double *samples, size_t frames);

private:
    void ReadExactly(void *out, size_t bytes);
    void Skip(uint64_t bytes);

    std::FILE *file_;
    XWaveFormat format_;
    uint64_t bytesLeft_ = 0;
    XMem buffer_;
};
