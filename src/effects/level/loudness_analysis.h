#pragma once

#include "audio/format_converter.h"
#include "audio/loudness/ebu_r128.h"
#include "audio/loudness/replay_gain.h"

#include <span>

// A meter that weighs each channel by the place of its speaker (ITU-R BS.1770, table 3).
clEBUR128 MakeLoudnessMeter(const XWaveFormat &format);

double PeakOf(std::span<const double> samples);

// The gain, made so small that the peak stays at -1 dBFS.
double PreventClipping(double gain, double peak);

// The loudness and the sample peak of a stretch of audio.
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
    // In decibels, without clipping. No number when nothing was loud enough to be measured.
    double GainTo(double loudness) const { return PreventClipping(loudness - Loudness(), peak_); }

private:
    clEBUR128 meter_;
    size_t channels_;
    double peak_ = 0;
};

// Finds the largest magnitude of a stream: of its samples, or of the signal between them too.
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
