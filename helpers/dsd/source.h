#pragma once

#include "audio/resampling/resampler.h"
#include "wave_input/wave_input.h"

#include <vector>

// Reads the audio from standard input, and converts it to the lowest rate of 44.1 kHz times a power of two
// that is not below its own.
class Source
{
public:
    Source();

    uint32_t Channels() const { return wave_.Channels(); }
    uint32_t SampleRate() const { return sampleRate_; }

    // Returns the next samples of each channel, or empty vectors at the end.
    std::vector<std::vector<float>> Read();

private:
    WaveInput wave_;
    uint32_t sampleRate_ = 44100;
    XWaveFormat format_;
    XAudioFreqConv converter_;
    std::vector<double> frames_;
    bool ended_ = false;
};
