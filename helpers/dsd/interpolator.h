#pragma once

#include <cstddef>
#include <vector>

// Raises the sample rate of one channel by doubling it several times. Images of the spectrum are attenuated
// by 130 dB.
class Interpolator
{
public:
    explicit Interpolator(int doublings);

    // Replaces the samples by 2^doublings times as many, which are delayed by Delay() samples of the new
    // rate.
    void Process(std::vector<float> &samples);
    size_t Delay() const;

private:
    // A linear-phase half-band filter keeps every input sample, and computes one new sample between two of
    // them.
    struct HalfBandFilter {
        std::vector<float> Taps;    // one half of the symmetric filter, from its centre outwards
        std::vector<float> Input;   // two earlier samples for each tap, then the new ones
    };
    static HalfBandFilter MakeFilter(double bandwidth);
    static void DoubleRate(HalfBandFilter &filter, std::vector<float> &samples);

    std::vector<HalfBandFilter> filters_;
};
