#include "noise_filter.h"

#include <algorithm>
#include <cmath>
#include <complex>
#include <numbers>

using Complex = std::complex<double>;

// For 64 times 44.1 kHz; at higher rates the band is wider.
constexpr double SampleRate = 2822400;
constexpr double Resonances[3] = {4775, 13225, 18650};
constexpr double HighestCorner = 60000, LowestCorner = 20000;
constexpr float SoftFrom = 0.8F;   // of full scale

static Complex OnCircle(double frequency)
{
    return std::polar(1.0, 2 * std::numbers::pi * frequency / SampleRate);
}

// What a resonator of that frequency divides by.
static Complex Resonator(double frequency, Complex z)
{
    return (z - OnCircle(frequency)) * (z - std::conj(OnCircle(frequency)));
}

// What the whole filter shall multiply by: the poles of a Butterworth high-pass, so that the error above the
// corner stays even.
static Complex HighPass(double corner, Complex z)
{
    Complex product = 1;
    for (int i = 0; i < 6; ++i) {
        const Complex pole = std::tan(std::numbers::pi * corner / SampleRate) *
                             std::polar(1.0, std::numbers::pi * (2 * i + 7) / 12);
        product *= z - (1.0 + pole) / (1.0 - pole);
    }
    return product;
}

// At the frequency of a resonator only its own two states count, and those behind it, which are known by
// then.
static NoiseFilter::Weights Design(double corner)
{
    NoiseFilter::Weights weights;
    for (int i = 2; i >= 0; --i) {
        const Complex z = OnCircle(Resonances[i]);
        Complex rest = HighPass(corner, z), behind = 1;
        for (int k = 2; k > i; --k) {
            const double first = weights[2 * k], second = weights[2 * k + 1];
            rest -= std::pow(z, k) * (first * (z - 1.0) + second * z) * behind;
            behind *= Resonator(Resonances[k], z);
        }
        rest /= std::pow(z, i) * behind;
        const double both = rest.imag() / z.imag(), first = both * z.real() - rest.real();
        weights[2 * i] = static_cast<float>(first);
        weights[2 * i + 1] = static_cast<float>(both - first);
    }
    return weights;
}

NoiseFilter::NoiseFilter()
{
    for (size_t i = 0; i < pulls_.size(); ++i)
        pulls_[i] = static_cast<float>(std::norm(1.0 - OnCircle(Resonances[i])));
    const double steps = weights_.size() - 1;
    for (size_t i = 0; i < weights_.size(); ++i)
        weights_[i] = Design(HighestCorner * std::pow(LowestCorner / HighestCorner, i / steps));
}

const NoiseFilter::Weights &NoiseFilter::WeightsAt(float level) const
{
    const float softness = std::clamp((level - SoftFrom) / (1 - SoftFrom), 0.F, 1.F);
    return weights_[std::lround(softness * static_cast<float>(weights_.size() - 1))];
}
