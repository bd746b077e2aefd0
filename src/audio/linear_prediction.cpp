/*
 * Continues interleaved audio beyond either end by linear prediction. Each channel is copied out,
 * reversed if the frames before the start are wanted, extended sample by sample from its own
 * autocorrelation, and written back interleaved. Predicted samples feed the following predictions.
 */
#include "audio/linear_prediction.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <numeric>

namespace
{

constexpr size_t Order = 32;
using Coefficients = std::array<double, Order>;

// Levinson-Durbin recursion over the autocorrelation of the samples.
Coefficients LPCFromData(const std::vector<double> &samples)
{
    std::array<double, Order + 1> correlation;
    // Needs at least Order samples, or the start iterator would pass the end. Extrapolate ensures
    // this by returning early for 64 frames or fewer.
    for (size_t lag = 0; lag <= Order; ++lag)
        correlation[lag] = std::inner_product(samples.begin() + static_cast<std::ptrdiff_t>(lag),
                                              samples.end(), samples.begin(), 0.0);

    Coefficients result = {};
    // The recursion stops once the remaining error is negligible, before the division by it loses
    // its meaning. For pure silence the error is 0, so the loop doesn't run, and the prediction is
    // silence too.
    const double silence = correlation[0] * 1e-9 + 1e-10;
    double error = correlation[0] * (1 + 1e-10);
    for (size_t i = 0; i < Order && error >= silence; ++i) {
        double sum = correlation[i + 1];
        for (size_t j = 0; j < i; ++j)
            sum += result[j] * correlation[i - j];
        // If the correlations for lags 0 and 1 are 1 and 0.5, the first reflection is about -0.5,
        // which predicts half of the last sample.
        const double reflection = -sum / error;
        // The update reads the old coefficients in reverse order, so it can't work in place
        // without this copy.
        const Coefficients previous = result;
        for (size_t j = 0; j < i; ++j)
            result[j] += reflection * previous[i - 1 - j];
        result[i] = reflection;
        error *= 1 - reflection * reflection;
    }
    return result;
}

// Appends count samples to the given ones.
void LPCPredict(std::vector<double> &samples, size_t count)
{
    const Coefficients coefficients = LPCFromData(samples);
    samples.reserve(samples.size() + count);
    for (; count; --count) {
        const double next =
            -std::inner_product(coefficients.begin(), coefficients.end(), samples.rbegin(), 0.0);
        // Infinite, NaN and denormal results become 0, so that they don't spread into the
        // following predictions.
        samples.push_back(std::isnormal(next) ? next : 0);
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
