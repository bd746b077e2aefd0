#include "audio/resampling/resampler_dft.h"

#include "core/text/text.h"

#include <algorithm>
#include <cmath>
#include <numbers>

namespace
{

struct Preset {
    const wchar_t *Name;
    double Bandwidth;
    double Phase;
};

constexpr Preset Default = {L"", 0.99, 0};
constexpr Preset Presets[] = {
    {L"fast", 0.95, 0},
    {L"standard", 0.99, 0},
    {L"high", 0.992, 0},
    {L"insane", 0.993, 0},
    {L"max bandwidth", 0.999, 0},
    {L"min phase", 0.99, 0.3},
    {L"max bandwidth, min phase", 0.999, 0.3},
};

// A smooth step from 1 to 0, for x from 0 to 1.
double RollOff(double x)
{
    if (x <= 0)
        return 1;
    return 0.5 + 0.5 * std::tanh(-0.9 * (1 / (1 - x) - 1 / x));
}

// The phase shift, which increases with the frequency, for x from 0 to 1 at the end of the band.
double PhaseCurve(double x)
{
    using namespace std::numbers;
    return pow(10, pi * (x - 0.4)) - pow(10, -0.4 * pi);
}

}   // namespace

double XSRC_DFT::Design(Rates rates, std::wstring_view quality)
{
    const auto *preset = std::find_if(std::begin(Presets), std::end(Presets), [&](const Preset &candidate) {
        return WStrEqualNoCase(candidate.Name, quality);
    });
    const Preset &chosen = preset == std::end(Presets) ? Default : *preset;
    bandwidth_ = chosen.Bandwidth;
    phase_ = chosen.Phase;
    return Reach(rates);
}

// Returns the time after which the impulse response is below 1e-11.
double XSRC_DFT::Reach(Rates rates) const
{
    return 48 / ((1 - bandwidth_) * std::min(rates.In, rates.Out));
}

std::vector<std::complex<double>> XSRC_DFT::Response(size_t windowIn, size_t windowOut) const
{
    const double band = static_cast<double>(std::min(windowIn, windowOut)) / 2;
    std::vector<std::complex<double>> gains(static_cast<size_t>(std::ceil(band)));
    for (size_t bin = 0; bin < gains.size(); ++bin) {
        const double x = static_cast<double>(bin) / band;
        gains[bin] = std::polar(RollOff((x - bandwidth_) / (1 - bandwidth_)),
                                -phase_ / std::numbers::sqrt2 * PhaseCurve(x));
    }
    return gains;
}

double XSRC_HalfBand::Design(Rates rates, std::wstring_view)
{
    bandwidth_ = 0.5;
    return Reach(rates);
}

// Returns an even number if the next step halves the rate, so that the final length is rounded only once.
uint64_t XSRC_HalfBand::OutputFrames(uint64_t inputFrames, Rates rates) const
{
    return rates.In < rates.Out ? XSRC_DFT::OutputFrames(inputFrames, rates)
                                : 2 * XSRC_DFT::OutputFrames(inputFrames, {rates.In, rates.Out / 2});
}
