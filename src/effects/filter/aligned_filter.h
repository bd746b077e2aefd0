#pragma once

#include "audio/fir_filter.h"

#include <algorithm>

// A filter with an odd number of taps, the middle one of which is the present: the stream comes out neither
// late nor shorter.
class AlignedFilter
{
public:
    void Init(size_t channels, const std::vector<double> &taps)
    {
        filter_.Init(channels, taps);
        channels_ = channels;
        delay_ = early_ = taps.size() / 2 * channels;
    }

    // The first calls give fewer samples than they get, the last one gives the rest.
    void Process(std::vector<double> &samples, bool last)
    {
        if (last)
            samples.resize(samples.size() + delay_);
        filter_.Process(samples.data(), samples.size() / channels_);
        const size_t dropped = std::min(early_, samples.size());
        samples.erase(samples.begin(), samples.begin() + static_cast<std::ptrdiff_t>(dropped));
        early_ -= dropped;
    }

private:
    XFIRFilter filter_;
    size_t channels_ = 1;
    size_t delay_ = 0;   // in samples
    size_t early_ = 0;   // those yet to come that lie before the stream
};
