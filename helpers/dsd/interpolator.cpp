#include "interpolator.h"

#include <algorithm>
#include <cmath>
#include <numbers>

Interpolator::Interpolator(int doublings)
{
    // The first filter passes 20 kHz at a sample rate of 44.1 kHz. After it the audio fills half of the band,
    // then a quarter and so on, so that wider transition bands and shorter filters suffice.
    for (int i = 0; i < doublings; ++i)
        filters_.push_back(MakeFilter(i == 0 ? 20 / 22.05 : std::exp2(-i)));
}

// Designs a windowed sinc filter whose pass band is this part of the input's band. The formulas for the
// parameter and the length of the Kaiser window are those of Oppenheim and Schafer, Discrete-Time Signal
// Processing, in the chapter on filter design.
Interpolator::HalfBandFilter Interpolator::MakeFilter(double bandwidth)
{
    constexpr double attenuation = 130, beta = 0.1102 * (attenuation - 8.7);   // dB
    const double reach = (attenuation - 8) / (2.285 * std::numbers::pi * (1 - bandwidth)) / 2 + 1;
    std::vector<double> taps;
    double sum = 0;
    for (double distance = 1; distance < reach; distance += 2) {
        const double position = distance / reach;
        const double window = std::cyl_bessel_i(0, beta * std::sqrt(1 - position * position));
        taps.push_back(std::sin(distance * std::numbers::pi / 2) / distance * window);
        sum += 2 * taps.back();
    }
    HalfBandFilter filter;
    for (const double tap : taps)
        filter.Taps.push_back(static_cast<float>(tap / sum));
    filter.Input.resize(2 * taps.size());
    return filter;
}

void Interpolator::DoubleRate(HalfBandFilter &filter, std::vector<float> &samples)
{
    constexpr size_t together = 32;   // sums that are computed at once, as many as fit into registers
    const size_t count = samples.size(), taps = filter.Taps.size(), past = 2 * taps;
    std::vector<float> &input = filter.Input;
    input.insert(input.end(), samples.begin(), samples.end());
    input.resize(input.size() + together);
    samples.resize(2 * count);
    for (size_t start = 0; start < count; start += together) {
        const float *const left = &input[taps + start], *const right = left + 1;
        float sums[together] = {};
        for (size_t tap = 0; tap < taps; ++tap)
            for (size_t i = 0; i < together; ++i)
                sums[i] += filter.Taps[tap] * (left[i - tap] + right[i + tap]);
        for (size_t i = 0; i < std::min(together, count - start); ++i) {
            samples[2 * (start + i)] = left[i];
            samples[2 * (start + i) + 1] = sums[i];
        }
    }
    input.resize(past + count);
    input.erase(input.begin(), input.begin() + static_cast<std::ptrdiff_t>(count));
}

void Interpolator::Process(std::vector<float> &samples)
{
    for (HalfBandFilter &filter : filters_)
        DoubleRate(filter, samples);
}

size_t Interpolator::Delay() const
{
    size_t delay = 0;
    for (const HalfBandFilter &filter : filters_)
        delay = 2 * (delay + filter.Taps.size());
    return delay;
}
