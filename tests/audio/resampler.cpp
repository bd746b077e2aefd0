/*
 * Resamples sines, noise and constants and compares the output with what the signal should be at
 * the new rate. Resample() sends its input through one XAudioFreqConv in randomly sized blocks:
 * Begin sets the format and rate, Process takes a block and a flag for the last one, and the
 * output is collected after each call. The last test converts sample type, channels and rate
 * together with XAudioFormatConverter, and uses it again after Reset.
 */
#include "audio/resampling/resampler.h"
#include "audio/format_converter.h"

#include <gtest/gtest.h>

#include <cmath>
#include <numbers>
#include <random>

namespace
{

using Samples = std::vector<double>;

double Sine(size_t frame, size_t frequency, uint32_t rate)
{
    // The product is reduced in integers, so the phase stays exact at high frame numbers, where a
    // growing argument of sin() would lose digits. The added 1 keeps the signal from starting at
    // zero.
    return std::sin(2 * std::numbers::pi * static_cast<double>(frame * frequency % rate) / rate + 1);
}

XWaveFormat DoubleFormat(uint16_t channels, uint32_t rate)
{
    XWaveFormat format(channels, rate, 64);
    format.SetFormatTag(FormatTag::Float);
    return format;
}

// Resamples in blocks of random sizes.
Samples Resample(const Samples &samples, const XWaveFormat &format, uint32_t rate,
                 const wchar_t *options = L"", unsigned seed = 1)
{
    XAudioFreqConv resampler;
    Samples result;
    EXPECT_TRUE(resampler.Begin(format, rate, options));
    std::mt19937 random(seed);
    size_t at = 0;
    do {
        // Whole frames, possibly none: the random number is taken modulo 50000 before it is
        // multiplied by the channels.
        const size_t count = std::min<size_t>(samples.size() - at, random() % 50000 * format->nChannels);
        const XAudioBlock block(samples.data() + at, static_cast<uint32_t>(count * sizeof(double)), format,
                                true);
        at += count;
        // The flag for the end is true once, with the block that reaches the last sample. The loop
        // tests its condition afterwards, so empty input still makes this one call.
        EXPECT_TRUE(resampler.Process(block, at == samples.size()));
        const XAudioBlock &output = resampler.OutputBlock();
        EXPECT_EQ(output.Format->nSamplesPerSec, rate);
        const auto *converted = reinterpret_cast<const double *>(output.Data());
        result.insert(result.end(), converted, converted + output.Used / sizeof(double));
    } while (at < samples.size());
    return result;
}

}   // namespace

TEST(Resampler, PreservesSinesAtAllRates)
{
    constexpr uint32_t rates[] = {8000,  11025, 16000, 22050,  32000, 44100,
                                  48000, 88200, 96000, 176400, 192000};
    for (const uint32_t from : rates) {
        for (const uint32_t to : rates) {
            const uint32_t lower = std::min(from, to);
            // 45% of the lower rate, which is 90% of its Nyquist limit: 3600 Hz if the lower rate
            // is 8000 Hz.
            const size_t frequency = lower * 9 / 20;
            // About 50000 frames at the lower rate. The factor is widened first, since 192000 *
            // 50000 exceeds 32 bits.
            Samples sine(size_t{from} * 50000 / lower + 1);
            for (size_t i = 0; i < sine.size(); ++i)
                sine[i] = Sine(i, frequency, from);
            const Samples result = Resample(sine, DoubleFormat(1, from), to);
            ASSERT_EQ(result.size(), std::llround(static_cast<double>(sine.size()) * to / from));
            // 4900 frames at the lower rate, scaled to the output: from 8000 to 48000 Hz, the
            // first and last 29400 results belong to the edge, which may be less exact.
            const size_t edge = size_t{to} * 4900 / lower;   // where the filter uses extrapolated samples
            double error = 0;
            double edgeError = 0;
            for (size_t i = 0; i < result.size(); ++i) {
                double &largest = i < edge || i >= result.size() - edge ? edgeError : error;
                largest = std::max(largest, std::abs(result[i] - Sine(i, frequency, to)));
            }
            EXPECT_LT(edgeError, 1e-6) << from << " to " << to;
            EXPECT_LT(error, 1e-11) << from << " to " << to;
        }
    }
}

TEST(Resampler, DoesNotDependOnTheBlockSize)
{
    std::mt19937 random(1);
    Samples noise(300000);
    for (double &sample : noise)
        sample = std::uniform_real_distribution(-1.0, 1.0)(random);
    for (const wchar_t *options :
         {L"-srcquality=FAST", L"-srcmethod=kaiser -srcquality=fast", L"-srcquality=\"min phase\""}) {
        // The seeds 2 and 3 cut the same noise at different places, and the results must be equal
        // to the last bit.
        const Samples once = Resample(noise, DoubleFormat(3, 44100), 48000, options, 2);
        EXPECT_EQ(Resample(noise, DoubleFormat(3, 44100), 48000, options, 3), once);
    }
}

TEST(Resampler, ExtrapolatesTheSignalAtBothEnds)
{
    for (const wchar_t *options : {L"", L"-srcmethod=kaiser"}) {
        // 1500 stereo frames of a constant. Were the signal continued with zeros, the first and
        // last results would deviate from 0.5.
        const Samples constant = Resample(Samples(3000, 0.5), DoubleFormat(2, 44100), 96000, options);
        for (const double sample : constant)
            ASSERT_NEAR(sample, 0.5, 1e-10);
        for (const size_t frames : {0, 1, 2, 64}) {
            // Rounded down, as in 64 * 96000 / 44100 = 139; the tolerance of 1 allows either way
            // of rounding.
            const size_t expected = frames * 96000 / 44100;
            EXPECT_NEAR(Resample(Samples(frames), DoubleFormat(1, 44100), 96000, options).size(), expected,
                        1);
        }
        EXPECT_EQ(Resample({}, DoubleFormat(2, 44100), 96000, options), Samples());
    }
}

TEST(Resampler, PassesFrequenciesBelowBothNyquistLimits)
{
    const struct {
        const wchar_t *Options;
        size_t Passed, Stopped;   // in Hz
        double Tolerance;
    } cases[] = {
        {L"-srcquality=fast", 20900, 22050, 1e-10},
        {L"", 21800, 22050, 1e-10},
        {L"-srcquality=\"max bandwidth\"", 22020, 22050, 1e-10},
        {L"-srcmethod=kaiser", 21940, 22050, 1e-8},
        {L"-srcmethod=kaiser -srcquality=insane", 22015, 22050, 1e-9},
    };
    for (const auto &expected : cases) {
        // The passed sine must come out with its amplitude and phase; the stopped one, at half the
        // output rate, must vanish.
        for (const size_t frequency : {expected.Passed, expected.Stopped}) {
            Samples sine(600000);
            for (size_t i = 0; i < sine.size(); ++i)
                sine[i] = Sine(i, frequency, 96000);
            const Samples result = Resample(sine, DoubleFormat(1, 96000), 44100, expected.Options);
            const double gain = frequency == expected.Passed ? 1 : 0;
            // These results are far from both ends, since 600000 input frames become 275625.
            for (size_t i = 70000; i < 71000; ++i)
                ASSERT_NEAR(result[i], gain * Sine(i, frequency, 44100), expected.Tolerance)
                    << expected.Options << ", " << frequency << " Hz";
        }
    }
}

TEST(Resampler, ConvertsBetweenDistantRatesWithSteepFilters)
{
    const struct {
        uint16_t Channels;
        uint32_t From, To;
    } cases[] = {
        {6, 8000, 192000}, {2, 44100, 2822400}, {2, 8000, 384000}, {6, 192000, 8000}, {2, 352800, 11025}};
    for (const auto &[channels, from, to] : cases) {
        const uint32_t lower = std::min(from, to);
        // Half a second. At 11025 Hz that is 5512.5 frames, and the expected size rounds it up to
        // 5513.
        Samples sine(size_t{from} / 2 * channels);
        for (size_t i = 0; i < sine.size(); ++i)
            sine[i] = Sine(i / channels, lower / 4, from);
        const Samples result =
            Resample(sine, DoubleFormat(channels, from), to, L"-srcquality=\"max bandwidth\"");
        ASSERT_EQ(result.size(), (size_t{to} + 1) / 2 * channels) << from << " to " << to;
        double error = 0;
        // A steep filter reaches far into the signal from both ends, so only a stretch before the
        // middle is compared.
        for (size_t i = result.size() / 3; i < result.size() / 2; ++i)
            error = std::max(error, std::abs(result[i] - Sine(i / channels, lower / 4, to)));
        EXPECT_LT(error, 1e-6) << from << " to " << to;
    }
}

// Otherwise, it would silence everything within the reach of the filter.
TEST(Resampler, TakesInvalidSamplesForSilence)
{
    Samples noise(60000);
    std::mt19937 random(1);
    for (double &sample : noise)
        sample = std::uniform_real_distribution(-1.0, 1.0)(random);
    // The reference has a true zero at the place where the invalid values are put.
    noise[30000] = 0;
    const Samples expected = Resample(noise, DoubleFormat(1, 44100), 48000);
    for (const double invalid : {std::nan(""), HUGE_VAL, -HUGE_VAL}) {
        noise[30000] = invalid;
        EXPECT_EQ(Resample(noise, DoubleFormat(1, 44100), 48000), expected);
    }
}

TEST(Resampler, RejectsUnsupportedFormats)
{
    XAudioFreqConv resampler;
    const XWaveFormat format(2, 7000, 16);
    EXPECT_TRUE(resampler.Begin(format, 8000));
    // The format and rates are those accepted above, so the supported range depends on the method.
    EXPECT_FALSE(resampler.Begin(format, 8000, L"-srcmethod=kaiser"));
    EXPECT_FALSE(resampler.Begin(format, 0));
    EXPECT_FALSE(resampler.Begin(XWaveFormat(0, 7000, 16), 8000));
    EXPECT_FALSE(resampler.Begin(XWaveFormat(2, 7000, 20), 8000));
    EXPECT_FALSE(resampler.Begin(XWaveFormat(2, 4294967291, 16), 44100));

    ASSERT_TRUE(resampler.Begin(format, 7000));
    const XMem bytes(40);
    ASSERT_TRUE(resampler.Process(XAudioBlock(bytes.data(), 40, format, true), false));
    // With equal rates nothing is converted: the output points to the caller's memory, which must
    // therefore outlive its use.
    EXPECT_EQ(resampler.OutputBlock().Data(), bytes.data());
}

TEST(FormatConverter, ConvertsTypeChannelsAndRate)
{
    std::vector<int16_t> stereo;
    for (size_t i = 0; i < 44100; ++i) {
        const auto sample = static_cast<int16_t>(std::lround(10000 * Sine(i, 1000, 44100)));
        stereo.insert(stereo.end(), {sample, sample});
    }
    const XWaveFormat input(2, 44100, 16);
    XWaveFormat output(1, 48000, 32);
    output.SetFormatTag(FormatTag::Float);
    // 100000 bytes are 25000 frames and 76400 bytes are 19100, together the 44100 frames of one
    // second.
    const XAudioBlock first(stereo.data(), 100000, input, true);
    const XAudioBlock second(stereo.data() + 50000, 76400, input, true);

    XAudioFormatConverter converter;
    // The second pass uses the converter after Reset, without another Setup, and must give the
    // same length and signal. Samples left over from the first pass would shift it.
    for (const bool setUp : {true, false}) {
        if (setUp)
            ASSERT_TRUE(converter.Setup(input, output));
        else
            converter.Reset();
        std::vector<float> result;
        const XAudioBlock end;   // the last block of a decoder may be empty and have no format
        for (const XAudioBlock *block : {&first, &second, &end}) {
            ASSERT_TRUE(converter.Convert(*block, output, block == &end));
            const XAudioBlock &converted = converter.OutputBlock();
            EXPECT_TRUE(SameWaveFormat(converted.Format, output));
            const auto *samples = reinterpret_cast<const float *>(converted.Data());
            result.insert(result.end(), samples, samples + converted.Frames());
        }
        ASSERT_EQ(result.size(), 48000u);
        for (size_t i = 0; i < result.size(); ++i)
            ASSERT_NEAR(result[i], 10000.0 / 32768 * Sine(i, 1000, 48000), 1e-4);
    }

    converter.Reset();
    ASSERT_TRUE(converter.Convert(first, input, false));
    // Equal formats pass through without a copy.
    EXPECT_EQ(converter.OutputBlock().Data(), first.Data());
    EXPECT_FALSE(converter.Setup(XWaveFormat(9, 44100, 16), input));
    EXPECT_FALSE(converter.Setup(XWaveFormat(2, 44100, 20), input));
}
