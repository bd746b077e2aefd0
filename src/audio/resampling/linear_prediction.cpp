/*
 * Continues interleaved audio beyond either end, one channel at a time. Burg's method fits
 * reflection coefficients to the known samples and leaves the lattice in the state after the last
 * one. Prediction then runs this lattice onwards, assuming a forward error of 0 for each new
 * sample. For the frames before the start, the channel is reversed on the way in and the result on
 * the way out.
 */
#include "audio/resampling/linear_prediction.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <numeric>

namespace
{

constexpr size_t Order = 32;

// A linear predictor in lattice form. With reflection coefficients below 1 it is stable, however many samples
// it predicts.
struct Lattice {
    std::array<double, Order> Reflection = {};
    // Element 0 is the latest sample itself.
    std::array<double, Order + 1> Backward = {};   // backward prediction error of each order
};

// Burg's method. It assumes no silence around the samples, and therefore continues constants and steady tones
// exactly.
Lattice LPCFromData(const std::vector<double> &samples)
{
    Lattice result;
    std::vector<double> errors(samples);
    std::vector<double> backwardErrors(samples);
    double *const backward = backwardErrors.data();
    // The sum starts at 1, so the threshold is above 0 even for silence. The fit then stops at
    // once, all coefficients stay 0, and silence is predicted.
    const double nothing = 1e-24 * std::inner_product(samples.begin(), samples.end(), samples.begin(), 1.0);
    result.Backward[0] = samples.back();
    for (size_t i = 0; i < Order; ++i) {
        // The offset pairs each forward error with the backward error of the sample before. One
        // pair is lost with each order, so there must be more than Order samples, which
        // Extrapolate ensures.
        double *const forward = errors.data() + i + 1;
        const size_t count = samples.size() - i - 1;
        double product = 0;
        double energy = 0;
        for (size_t j = 0; j < count; ++j) {
            product += forward[j] * backward[j];
            energy += forward[j] * forward[j] + backward[j] * backward[j];
        }
        if (energy <= nothing)
            break;
        // Since 2ab is at most a² + b², the magnitude can't exceed 1 apart from rounding. For a
        // constant signal it is -1, both errors vanish, and the next round ends the loop.
        const double reflection = -2 * product / energy;
        for (size_t j = 0; j < count; ++j) {
            const double error = forward[j];
            forward[j] += reflection * backward[j];
            backward[j] += reflection * error;
        }
        result.Reflection[i] = reflection;
        // The last backward error belongs to the newest sample, where the prediction continues.
        result.Backward[i + 1] = backward[count - 1];
    }
    return result;
}

// Appends predicted samples.
void LPCPredict(std::vector<double> &samples, size_t count)
{
    Lattice lattice = LPCFromData(samples);
    samples.reserve(samples.size() + count);
    for (; count; --count) {
        double next = 0;
        // Goes from the highest order down, removing one stage at a time until next is the sample
        // itself. This order also matters for the state: each step reads Backward[i] before the
        // following one overwrites it. With a first reflection of -1 and zeros otherwise, the
        // result is the last sample again.
        for (size_t i = Order; i-- > 0;) {
            next -= lattice.Reflection[i] * lattice.Backward[i];
            lattice.Backward[i + 1] = lattice.Backward[i] + lattice.Reflection[i] * next;
        }
        lattice.Backward[0] = next;
        samples.push_back(next);
    }
}

std::vector<double> Extrapolate(const double *frames, size_t length, size_t channels, size_t count,
                                bool backward)
{
    std::vector<double> result(count * channels);
    if (length <= 2 * Order)
        return result;
    std::vector<double> samples;
    for (size_t channel = 0; channel < channels; ++channel) {
        samples.resize(length);
        for (size_t i = 0; i < length; ++i)
            samples[i] = frames[i * channels + channel];
        if (backward)
            std::reverse(samples.begin(), samples.end());
        LPCPredict(samples, count);
        // The first predicted sample is the one nearest to the known frames. With a count of 3 and
        // backward set, it goes to frame 2 and the last one to frame 0.
        for (size_t i = 0; i < count; ++i)
            result[(backward ? count - 1 - i : i) * channels + channel] = samples[length + i];
    }
    return result;
}

}   // namespace

std::vector<double> LPCExtrapolateForward(const double *frames, size_t length, size_t channels, size_t count)
{
    return Extrapolate(frames, length, channels, count, false);
}

std::vector<double> LPCExtrapolateBackward(const double *frames, size_t length, size_t channels, size_t count)
{
    return Extrapolate(frames, length, channels, count, true);
}
