#include "interpolator.h"

#include <algorithm>
#include <cmath>
#include <numbers>

Interpolator::Interpolator(int doublings)
{
    // The first filter keeps 20 kHz of 44.1 kHz. After it the source takes up half of the band, then a
    // quarter and so on, and the filters get shorter.
    for (int i = 0; i < doublings; ++i)
        doublers_.push_back(MakeDoubler(i == 0 ? 20 / 22.05 : std::exp2(-i)));
}

// Makes a filter that keeps so much of the band, with Kaiser's window.
Interpolator::Doubler Interpolator::MakeDoubler(double bandwidth)
{
    constexpr double Attenuation = 130, Beta = 0.1102 * (Attenuation - 8.7);
    const double reach = (Attenuation - 8) / (2.285 * std::numbers::pi * (1 - bandwidth)) / 2 + 1;
    std::vector<double> taps;
    double sum = 0;
    for (double distance = 1; distance < reach; distance += 2) {
        const double place = distance / reach;
        const double window = std::cyl_bessel_i(0, Beta * std::sqrt(1 - place * place));
        taps.push_back(std::sin(distance * std::numbers::pi / 2) / distance * window);
        sum += 2 * taps.back();
    }
    Doubler doubler;
    for (const double tap : taps)
        doubler.Taps.push_back(static_cast<float>(tap / sum));
    doubler.Input.resize(2 * taps.size());
    return doubler;
}

void Interpolator::Double(Doubler &doubler, std::vector<float> &samples)
{
    constexpr size_t Together = 32;   // so many sums fit into registers
    const size_t count = samples.size(), taps = doubler.Taps.size(), past = 2 * taps;
    std::vector<float> &input = doubler.Input;
    input.insert(input.end(), samples.begin(), samples.end());
    input.resize(input.size() + Together);
    samples.resize(2 * count);
    for (size_t start = 0; start < count; start += Together) {
        const float *const left = &input[taps + start], *const right = left + 1;
        float sums[Together] = {};
        for (size_t tap = 0; tap < taps; ++tap)
            for (size_t i = 0; i < Together; ++i)
                sums[i] += doubler.Taps[tap] * (left[i - tap] + right[i + tap]);
        for (size_t i = 0; i < std::min(Together, count - start); ++i) {
            samples[2 * (start + i)] = left[i];
            samples[2 * (start + i) + 1] = sums[i];
        }
    }
    input.resize(past + count);
    input.erase(input.begin(), input.begin() + static_cast<std::ptrdiff_t>(count));
}

void Interpolator::Process(std::vector<float> &samples)
{
    for (Doubler &doubler : doublers_)
        Double(doubler, samples);
}

size_t Interpolator::Delay() const
{
    size_t delay = 0;
    for (const Doubler &doubler : doublers_)
        delay = 2 * (delay + doubler.Taps.size());
    return delay;
}
