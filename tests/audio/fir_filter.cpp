/*
 * Compares a band-pass filter's output with a convolution computed directly from the formula of
 * its coefficients, and checks which cutoffs are refused. The signal is filtered in place, in
 * blocks of random length, so the filter must carry its past input from one Process call to the
 * next.
 */
#include "audio/fir_filter.h"

#include <gtest/gtest.h>

#include <cmath>
#include <numbers>
#include <random>

TEST(FIRFilter, MatchesAConvolution)
{
    std::mt19937 random(1);
    std::vector<double> input(2 * 20000);
    for (double &sample : input)
        sample = std::uniform_real_distribution(-1.0, 1.0)(random);
    std::vector<double> output = input;
    XFIRFilter filter;
    ASSERT_EQ(filter.InitBandpass(2, 512, 44.1, 1, 10), XFIRFilter::Error::None);
    for (size_t frame = 0; frame < 20000;) {
        const size_t count = std::min<size_t>(20000 - frame, random() % 7000);
        filter.Process(output.data() + 2 * frame, count);
        frame += count;
    }
    for (const size_t frame : {0, 100, 511, 512, 7777, 19999}) {
        double expected = 0;
        for (size_t tap = 0; tap <= std::min<size_t>(frame, 511); ++tap) {
            // With 512 taps the centre lies at 255.5, between two taps, so t is never zero and the
            // division below is defined.
            const double t = (static_cast<double>(tap) - 255.5) * std::numbers::pi;
            expected += input[2 * (frame - tap) + 1] * (std::sin(t * 10 / 22.05) - std::sin(t / 22.05)) / t;
        }
        EXPECT_NEAR(output[2 * frame + 1], expected, 1e-12) << frame;
    }
}

TEST(FIRFilter, RejectsInvalidCutoffs)
{
    using Error = XFIRFilter::Error;
    XFIRFilter filter;
    EXPECT_EQ(filter.InitLowpass(1, 512, 0, 100), Error::SampleRate);
    EXPECT_EQ(filter.InitLowpass(1, 512, 44100, 22050), Error::Edge);
    EXPECT_EQ(filter.InitLowpass(1, 512, 48000, 22050), Error::None);
    // The first edge is also at half the rate, 22.05, but the swapped order is what gets reported.
    EXPECT_EQ(filter.InitBandpass(1, 512, 44.1, 22.05, 22.049), Error::EdgesSwapped);
    EXPECT_EQ(filter.InitBandpass(1, 512, 44.1, 0, 10), Error::Edge);
    EXPECT_EQ(filter.InitBandpass(1, 512, 44.1, 1, 30), Error::Edge);
}
