#pragma once

#include "audio/fir_filter.h"

// A filter with an odd number of taps, the middle one of which is the present: the stream comes out neither
// late nor shorter. Beyond its ends the stream is continued by linear prediction, so that the tracks of an
// album without gaps still join after each was filtered alone.
class AlignedFilter
{
public:
    void Init(XFIRFilter filter);
    void Init(size_t channels, const std::vector<double> &taps)
    {
        XFIRFilter filter;
        filter.Init(channels, taps);
        Init(std::move(filter));
    }

    // The first calls give fewer samples than they get, the last one gives the rest.
    void Process(std::vector<double> &samples, bool last);

private:
    XFIRFilter filter_;
    size_t reach_ = 0;             // frames on either side of the middle tap
    size_t early_ = 0;             // samples yet to come that lie before the stream
    size_t known_ = 0;             // frames from which the stream is continued
    std::vector<double> latest_;   // the last of them
    bool started_ = false;
};
