#pragma once

#include "audio/audio_block.h"

#include <array>
#include <vector>

// How often each loudness occurred, in steps of 0.01 decibels. Albums add up those of their tracks.
using GainHistogram = std::array<uint32_t, 12000>;

void AddGainHistograms(GainHistogram &sum, const GainHistogram &histogram);
double ReplayGainHistogramGain(const GainHistogram &histogram);   // decibels, from -24 to 24

// The classic ReplayGain measurement of a stream of one or two channels: the level that is exceeded in 5 % of
// the time, as the ear weighs it.
class STGainAnalysis
{
public:
    GainHistogram Histogram = {};

    bool InitGainAnalysis(uint32_t sampleRate);   // false for rates that it has no filter for
    void AnalyzeGainBlock(const XAudioBlock &block, bool last);

private:
    // The samples of the current window at each stage, behind the last ones of the window before.
    struct Channel {
        std::vector<double> Plain;
        std::vector<double> Weighted;
        std::vector<double> Filtered;
    };
    void EndWindow();

    std::array<double, 11> weightingB_ = {};
    std::array<double, 11> weightingA_ = {};
    std::array<double, 3> highPassB_ = {};
    std::array<double, 3> highPassA_ = {};
    size_t windowFrames_ = 0;
    size_t frames_ = 0;   // in the window so far
    std::vector<Channel> channels_;
};
