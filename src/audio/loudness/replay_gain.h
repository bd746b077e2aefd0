#pragma once

#include "audio/audio_block.h"

#include <array>
#include <vector>

// Counts the occurrences of each loudness, in steps of 0.01 dB. The histogram of an album is the sum of those
// of its tracks.
using GainHistogram = std::array<uint32_t, 12000>;

void AddGainHistograms(GainHistogram &sum, const GainHistogram &histogram);
// All gains are in decibels.
double ReplayGainHistogramGain(const GainHistogram &histogram, double min = -24, double max = 24);

// The original ReplayGain measurement for one or two channels: the loudness that is exceeded during 5 % of
// the time, after an equal-loudness filter.
class STGainAnalysis
{
public:
    GainHistogram Histogram = {};

    bool InitGainAnalysis(uint32_t sampleRate);   // returns false if there is no filter for this rate
    void AnalyzeGainBlock(const XAudioBlock &block, bool last);

private:
    // The samples of the current window at each stage, after the last ones of the previous window.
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
    size_t frames_ = 0;   // frames in the current window
    std::vector<Channel> channels_;
};
