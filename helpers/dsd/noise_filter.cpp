#include "noise_filter.h"

#include <algorithm>
#include <cmath>
#include <complex>
#include <numbers>

using Complex = std::complex<double>;

// The frequencies are for 64 times 44.1 kHz. At higher sample rates all of them scale with the rate.
constexpr double SampleRate = 2822400;
// These zeros of the noise transfer function give the least noise from 0 to 20 kHz: the roots of the sixth
// Legendre polynomial (0.239, 0.661 and 0.932) times 20 kHz. See the table of optimal zeros in Schreier and
// Temes.
constexpr double Resonances[3] = {4775, 13225, 18650};
// With the higher corner, the filter amplifies noise above the audible band by 1.3. That is below 1.5, the
// usual limit for a stable one-bit loop. With the lower one it amplifies it by 1.1.
constexpr double MaxCorner = 60000, MinCorner = 20000;
constexpr float FullStrengthLevel = 0.8F;   // up to this part of full scale, the filter has its full strength

static Complex OnCircle(double frequency)
{
    return std::polar(1.0, 2 * std::numbers::pi * frequency / SampleRate);
}

// The denominator of the transfer function of a resonator.
static Complex Resonator(double frequency, Complex z)
{
    return (z - OnCircle(frequency)) * (z - std::conj(OnCircle(frequency)));
}

// The denominator of the noise transfer function. It has the poles of a Butterworth high-pass filter, so that
// the noise is flat above the corner frequency.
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

// Solves for the weights that give the noise transfer function the poles of HighPass. At the frequency of a
// resonator, the terms of the resonators before it are zero. So the two weights of each can be computed in
// turn, from the last resonator to the first.
static NoiseFilter::Weights ComputeWeights(double corner)
{
    NoiseFilter::Weights weights;
    for (int i = 2; i >= 0; --i) {
        const Complex z = OnCircle(Resonances[i]);
        Complex remainder = HighPass(corner, z), laterResonators = 1;
        for (int k = 2; k > i; --k) {
            const double first = weights[2 * k], second = weights[2 * k + 1];
            remainder -= std::pow(z, k) * (first * (z - 1.0) + second * z) * laterResonators;
            laterResonators *= Resonator(Resonances[k], z);
        }
        remainder /= std::pow(z, i) * laterResonators;
        const double both = remainder.imag() / z.imag(), first = both * z.real() - remainder.real();
        weights[2 * i] = static_cast<float>(first);
        weights[2 * i + 1] = static_cast<float>(both - first);
    }
    return weights;
}

NoiseFilter::NoiseFilter()
{
    for (size_t i = 0; i < feedback_.size(); ++i)
        feedback_[i] = static_cast<float>(std::norm(1.0 - OnCircle(Resonances[i])));
    const double steps = weights_.size() - 1;
    for (size_t i = 0; i < weights_.size(); ++i)
        weights_[i] = ComputeWeights(MaxCorner * std::pow(MinCorner / MaxCorner, i / steps));
}

const NoiseFilter::Weights &NoiseFilter::WeightsAt(float level) const
{
    const float reduction = std::clamp((level - FullStrengthLevel) / (1 - FullStrengthLevel), 0.F, 1.F);
    return weights_[std::lround(reduction * static_cast<float>(weights_.size() - 1))];
}
