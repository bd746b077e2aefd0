#pragma once

#include "audio/format_converter.h"
#include "audio/loudness/ebu_r128.h"
#include "audio/loudness/replay_gain.h"

#include <span>

double PeakOf(std::span<const double> samples);

// Reduces the gain if the peak would exceed -1 dBFS.
double PreventClipping(double gain, double peak);

// Measures the loudness and the sample peak of audio.
class LevelMeter
{
public:
    explicit LevelMeter(const XWaveFormat &format)
        : meter_(MakeLoudnessMeter(format)), channels_(format->nChannels)
    {
    }

    void Add(std::span<const double> samples);
    double Loudness() const { return meter_.Loudness(); }
    double Peak() const { return peak_; }
    // Returns the gain in decibels that reaches this loudness, or less to prevent clipping. The result is NaN
    // if the audio is too quiet to be measured.
    double GainTo(double loudness) const { return PreventClipping(loudness - Loudness(), peak_); }

private:
    clEBUR128 meter_;
    size_t channels_;
    double peak_ = 0;
};

// Measures the peak of a stream: the sample peak or, with oversampling, the true peak.
class ReplayGainPeakMeter
{
public:
    bool Begin(const XWaveFormat &format, int64_t oversampling);
    bool Add(const XAudioBlock &block, bool last);
    double Peak() const { return peak_; }

private:
    void Measure(const XAudioBlock &block);

    bool oversamples_ = false;
    XWaveFormat oversampled_;
    XAudioFormatConverter converter_;
    double peak_ = 0;
};
