#pragma once

#include "audio/resampling/resampler.h"
#include "wave_input/wave_input.h"

#include <vector>

// The audio of the standard input, at 44.1 kHz or the nearest doubling of it that loses nothing.
class Source
{
public:
    Source();

    uint32_t Channels() const { return wave_.Channels(); }
    uint32_t SampleRate() const { return sampleRate_; }

    // The next samples of each channel, none at the end.
    std::vector<std::vector<float>> Read();

private:
    WaveInput wave_;
    uint32_t sampleRate_ = 44100;
    XWaveFormat format_;
    XAudioFreqConv converter_;
    std::vector<double> frames_;
    bool ended_ = false;
};
