/*
 * Compares XRealFFT with a slow calculation straight from the definition of the Fourier transform,
 * then transforms back and expects the original samples. This is done in float and double for each
 * power of two from 2 to 1024, with a fixed random seed that makes failures repeatable.
 */
#include "audio/fft.h"

#include <gtest/gtest.h>

#include <cmath>
#include <numbers>
#include <random>
#include <vector>

// Calculates the spectrum by its definition, stored as XRealFFT does.
static std::vector<double> Spectrum(const std::vector<double> &samples)
{
    const size_t n = samples.size();
    std::vector<double> packed(n);
    for (size_t k = 0; k <= n / 2; ++k) {
        std::complex<double> sum;
        // The remainder keeps the angle below one turn, which preserves precision for large j * k.
        for (size_t j = 0; j < n; ++j)
            sum += samples[j] * std::polar(1.0, 2 * std::numbers::pi * static_cast<double>(j * k % n) /
                                                    static_cast<double>(n));
        // For real samples the first and the middle value have no imaginary part, so they share
        // the first two entries.
        if (k == 0 || k == n / 2) {
            packed[k ? 1 : 0] = sum.real();
        } else {
            packed[2 * k] = sum.real();
            packed[2 * k + 1] = sum.imag();
        }
    }
    return packed;
}

template <class Real>
static void CheckTransform(size_t n, double tolerance)
{
    std::mt19937 random(1);
    std::vector<double> samples(n);
    for (double &sample : samples)
        sample = std::uniform_real_distribution(-1.0, 1.0)(random);
    std::vector<Real> data(samples.begin(), samples.end());
    XRealFFT<Real>::Transform(n, 1, data.data());
    const std::vector<double> expected = Spectrum(samples);
    for (size_t i = 0; i < n; ++i)
        ASSERT_NEAR(data[i], expected[i], tolerance) << n << " points, entry " << i;
    XRealFFT<Real>::Transform(n, -1, data.data());
    // The inverse transform does not scale its result, which is n / 2 times the input.
    for (size_t i = 0; i < n; ++i)
        ASSERT_NEAR(data[i] * 2 / n, samples[i], tolerance);
}

TEST(RealFFT, MatchesTheDefinition)
{
    std::vector<float> four = {1, 2, 3, 4};
    XRealFFT<float>::Transform(4, 1, four.data());
    // 10 is the sum, and the first -2 is 1 - 2 + 3 - 4. The last two entries are 1 - 3 and 2 - 4,
    // the real and imaginary part for k = 1.
    EXPECT_EQ(four, std::vector<float>({10, -2, -2, -2}));
    for (size_t n = 2; n <= 1024; n *= 2) {
        CheckTransform<float>(n, 1e-4);
        CheckTransform<double>(n, 1e-12);
    }
}
