#pragma once

#include "audio/fir_filter.h"

// An FIR filter with an odd number of taps, whose delay is compensated: the output is not shifted, and has
// the length of the input. The stream is extended at both ends by linear prediction, so that gapless tracks
// still fit together after each of them was filtered separately.
class DelayCompensatedFilter
{
public:
    void Init(XFIRFilter filter);
    void Init(size_t channels, const std::vector<double> &taps)
    {
        XFIRFilter filter;
        filter.Init(channels, taps);
        Init(std::move(filter));
    }

    // The first calls return fewer samples than they get, and the last one returns the rest.
    void Process(std::vector<double> &samples, bool last);

private:
    XFIRFilter filter_;
    size_t halfTaps_ = 0;                 // frames on either side of the middle tap
    size_t samplesToDiscard_ = 0;         // output before the start of the stream
    size_t maxPredictionFrames_ = 0;      // the prediction uses at most this many
    std::vector<double> latestSamples_;   // input for the prediction
    bool started_ = false;
};
