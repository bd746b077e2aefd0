/*
 * Checks how sample values change between integer and float types, in two ways: whole blocks
 * through ConvertSampleType, and samples through XSampleView, which exchanges doubles with the
 * memory it is given. Conversions to types with enough precision must be reversible, narrower
 * integers drop low bits, and the view rounds unless an option makes it truncate. Values beyond
 * the integer range are clipped.
 */
#include "audio/audio_block.h"
#include "audio/sample_view.h"

#include <gtest/gtest.h>

#include <cmath>
#include <random>

namespace
{

struct SampleType {
    uint16_t Bits;
    bool IsFloat;
};
// The tests pick types by their index, so the order matters.
constexpr SampleType Types[] = {{8, false}, {16, false}, {24, false}, {32, false}, {32, true}, {64, true}};

XWaveFormat FormatOf(SampleType type, uint16_t channels = 1)
{
    XWaveFormat format(channels, 44100, type.Bits);
    format.SetFormatTag(type.IsFloat ? FormatTag::Float : FormatTag::PCM);
    return format;
}

// Converts one sample to another type.
template <class To, class From>
To Convert(From sample, SampleType from, SampleType to)
{
    const XAudioBlock block(&sample, from.Bits / 8, FormatOf(from), true);
    XAudioBlock converted;
    EXPECT_TRUE(converted.ConvertSampleType(block, to.Bits, to.IsFloat));
    EXPECT_EQ(converted.Used, to.Bits / 8);
    To result = {};
    std::copy_n(converted.Data(), converted.Used, reinterpret_cast<uint8_t *>(&result));
    return result;
}

double SampleAt(const XSampleView &view, size_t index)
{
    // Stays NaN, which equals nothing, if the view writes no value.
    double value = NAN;
    view.GetSamples(index, 1, &value);
    return value;
}

}   // namespace

TEST(Samples, AreExactInWiderTypes)
{
    std::mt19937 random(1);
    XMem bytes(3 * 4 * 1001);   // whole frames of every type, but no multiple of a vector register
    std::generate(bytes.begin(), bytes.end(), random);
    for (const SampleType from : Types) {
        if (from.IsFloat)
            continue;
        const XAudioBlock source(bytes.data(), static_cast<uint32_t>(bytes.size()), FormatOf(from), true);
        for (const SampleType to : Types) {
            // A 32-bit float has 24 bits of precision, so it counts as 24 here: 24-bit integers go
            // through it, and 32-bit ones are skipped.
            if (to.Bits - 8 * (to.IsFloat && to.Bits == 32) < from.Bits)
                continue;
            XAudioBlock wide;
            XAudioBlock back;
            ASSERT_TRUE(wide.ConvertSampleType(source, to.Bits, to.IsFloat));
            ASSERT_TRUE(back.ConvertSampleType(wide, from.Bits, false));
            EXPECT_TRUE(std::equal(bytes.begin(), bytes.end(), back.Data(), back.Data() + back.Used))
                << from.Bits << " bits through " << to.Bits;
        }
    }
}

TEST(Samples, LoseLowBitsInNarrowerTypes)
{
    constexpr SampleType int8 = Types[0], int16 = Types[1], int24 = Types[2], int32 = Types[3];
    EXPECT_EQ(Convert<int16_t>(8388607, int24, int16), 32767);
    // -8388607 is 0x800001 in 24 bits. Dropping the low byte leaves 0x8000, so negative values go
    // down, not towards zero.
    EXPECT_EQ(Convert<int16_t>(-8388607, int24, int16), -32768);
    // -1 loses its low byte and stays -1; 8-bit samples are unsigned around 128, which gives 127.
    EXPECT_EQ(Convert<uint8_t>(int16_t{-1}, int16, int8), 127);
    EXPECT_EQ(Convert<int32_t>(uint8_t{0x80}, int8, int32), 0);
}

TEST(Samples, ClipFloatsOnlyForIntegers)
{
    constexpr SampleType int16 = Types[1], int32 = Types[3], float32 = Types[4], float64 = Types[5];
    // 1.0 is already one step above the largest integer sample, so it is clipped too.
    for (const double loud : {1.0, 2.0, 1e300, HUGE_VAL}) {
        EXPECT_EQ(Convert<int32_t>(loud, float64, int32), INT32_MAX);
        EXPECT_EQ(Convert<int32_t>(-loud, float64, int32), INT32_MIN);
        EXPECT_EQ(Convert<int16_t>(static_cast<float>(loud), float32, int16), 32767);
    }
    EXPECT_EQ(Convert<int32_t>(NAN, float32, int32), 0);
    EXPECT_EQ(Convert<float>(int16_t{-32768}, int16, float32), -1.0f);
    EXPECT_EQ(Convert<float>(1.25, float64, float32), 1.25f);
    EXPECT_EQ(Convert<double>(0x1.000002p-40f, float32, float64), 0x1.000002p-40);
}

TEST(Samples, RejectOtherTypes)
{
    const XWaveFormat twentyBits(2, 44100, 20);
    EXPECT_FALSE(XAudioBlock::CanConvertSampleType(twentyBits, 16, false));
    // Keeping the same type needs no conversion, so even 20 bits are accepted.
    EXPECT_TRUE(XAudioBlock::CanConvertSampleType(twentyBits, 20, false));
    EXPECT_FALSE(XAudioBlock::CanConvertSampleType(XWaveFormat(2, 44100, 16), 16, true));

    XMem bytes(12, 1);
    XSampleView view(bytes.data(), twentyBits);
    // A view of an unsupported type ignores writes and reads 0.
    view.SetSample(0, 0.5);
    EXPECT_EQ(SampleAt(view, 0), 0);
    EXPECT_EQ(bytes, XMem(12, 1));
}

TEST(Samples, ViewsRoundToTheNearestStep)
{
    for (const SampleType type : Types) {
        // The distance between neighbouring integer samples, 2^-15 for 16 bits. For floats, 2^-23
        // is coarse enough that 1 - step is still exact in 32 bits.
        const double step = std::ldexp(1, type.IsFloat ? -23 : 1 - type.Bits);
        std::vector<double> samples = {0, step, -step, -1, 0.5, -0.5, 1 - step};
        XMem bytes(samples.size() * 8);
        XSampleView view(bytes.data(), FormatOf(type));
        std::vector<double> read(samples.size());
        view.SetSamples(0, samples.size(), samples.data());
        view.GetSamples(0, read.size(), read.data());
        EXPECT_EQ(read, samples);
        EXPECT_EQ(SampleAt(view, 4), 0.5);
        if (type.IsFloat)
            continue;
        // Halves round away from zero, and 1 becomes the largest value, 1 - step. -7 is clipped to
        // -1, and NaN becomes 0.
        const std::pair<double, double> rounded[] = {
            {0.5 * step, step}, {-0.5 * step, -step}, {0.49 * step, 0}, {1, 1 - step}, {-7, -1}, {NAN, 0}};
        for (const auto &[written, expected] : rounded) {
            view.SetSample(1, written);
            EXPECT_EQ(SampleAt(view, 1), expected) << written << " in " << type.Bits << " bits";
        }
    }
}

TEST(Samples, ViewsTruncateWithAnOption)
{
    int16_t sample = 0;
    XSampleView view(&sample, XWaveFormat(1, 44100, 16), L"-dither=1");
    // Truncation goes down: -0.01 of a step becomes -1, while half a step, which would otherwise
    // round up to 1, becomes 0.
    const std::pair<double, int16_t> cases[] = {
        {0.5 / 32768, 0}, {-0.01 / 32768, -1}, {123.0 / 32768, 123}, {1, 32767}, {-1, -32768}};
    for (const auto &[written, stored] : cases) {
        view.SetSample(0, written);
        EXPECT_EQ(sample, stored) << written;
    }
}
