#include "audio/resampling/resampler_kaiser.h"

#include "audio/fft.h"

#include <algorithm>
#include <cmath>
#include <numbers>
#include <numeric>

namespace
{

struct Preset {
    std::wstring_view Name;
    size_t Taps;   // the minimum
    double Attenuation;
};

constexpr Preset Default = {L"default", 1 << 14, 170};
constexpr Preset Presets[] = {
    {L"insane", 1 << 17, 200}, {L"max bandwidth", 1 << 17, 200},
    {L"high", 1 << 15, 170},   {L"standard", 1 << 13, 145},
    {L"fast", 1 << 9, 96},
};
constexpr double MaxTransition = 100;   // Hz

// Returns the factor for the higher rate at which the filter has to work to reach both rates, or 0 if it is
// too large.
uint32_t Oversampling(uint32_t relation)
{
    if (relation == 1)
        return 1;
    return relation % 2 == 0 ? 2 : relation % 3 == 0 ? 3 : 0;
}

double BesselI0(double x)
{
    double sum = 1;
    double term = 1;
    for (int k = 1; term > sum * 1e-17; ++k) {
        term *= x * x / (4.0 * k * k);
        sum += term;
    }
    return sum;
}

double Sinc(double x)
{
    return x == 0 ? 1 : std::sin(x) / x;
}

}   // namespace

double XSRC_Kaiser::Design(Rates rates, std::wstring_view quality)
{
    const auto *preset = std::find_if(std::begin(Presets), std::end(Presets),
                                      [&](const Preset &candidate) { return candidate.Name == quality; });
    const Preset &chosen = preset == std::end(Presets) ? Default : *preset;

    const auto [lower, higher] = std::minmax(rates.In, rates.Out);
    oversampling_ = Oversampling(lower / std::gcd(rates.In, rates.Out));
    if (!oversampling_)
        return 0;
    const double rate = static_cast<double>(oversampling_) * higher;
    attenuation_ = chosen.Attenuation;
    const double width = (attenuation_ - 7.95) / 14.36;   // transition width multiplied by the number of taps
    size_t length = chosen.Taps;
    while (rate * width / static_cast<double>(length - 2) >= MaxTransition)
        length *= 2;
    taps_ = length - 1;
    transition_ = width / static_cast<double>(taps_ - 1);
    // When upsampling, the centre of the transition is at the input's Nyquist frequency. When downsampling,
    // the whole transition must be below that of the output.
    cutOff_ = lower / (2 * rate) - (rates.In > rates.Out ? transition_ / 2 : 0);
    return static_cast<double>(taps_) / 2 / rate;
}

std::vector<std::complex<double>> XSRC_Kaiser::Response(size_t windowIn, size_t windowOut) const
{
    const size_t length = oversampling_ * std::max(windowIn, windowOut);
    const double alpha = 0.1102 * (attenuation_ - 8.7);
    const double scale = 2 * cutOff_ / BesselI0(alpha);
    std::vector<double> response(length);
    for (size_t i = 0; i <= taps_ / 2; ++i) {
        const double x = 2 * static_cast<double>(i) / static_cast<double>(taps_ - 1);
        const double tap = scale * BesselI0(alpha * std::sqrt(std::max(0.0, 1 - x * x))) *
                           Sinc(2 * std::numbers::pi * cutOff_ * static_cast<double>(i));
        // Symmetric around 0, so that there is no delay.
        response[i] = response[(length - i) % length] = tap;
    }
    std::vector<std::complex<double>> gains(length / 2 + 1);
    TransformToBins(response.data(), length, 1, gains.data());
    gains.resize(static_cast<size_t>(std::ceil((cutOff_ + transition_) * static_cast<double>(length))));
    return gains;
}

uint64_t XSRC_Kaiser::OutputFrames(uint64_t inputFrames, Rates rates) const
{
    return inputFrames * rates.Out / rates.In;
}
