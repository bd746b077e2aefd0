#pragma once

#include <cstddef>
#include <vector>

// Raises the sample rate of one channel by doubling it several times. What is not in the source stays 130 dB
// down.
class Interpolator
{
public:
    explicit Interpolator(int doublings);

    // Replaces the samples by 2^doublings times as many, which come later by Delay() of the new ones.
    void Process(std::vector<float> &samples);
    size_t Delay() const;

private:
    // A half-band filter: every other new sample is an old one, and those between come from their neighbours.
    struct Doubler {
        std::vector<float> Taps;    // for the neighbours of either side, the nearest first
        std::vector<float> Input;   // as many samples of the past as there are taps, then the new ones
    };
    static Doubler MakeDoubler(double bandwidth);
    static void Double(Doubler &doubler, std::vector<float> &samples);

    std::vector<Doubler> doublers_;
};
