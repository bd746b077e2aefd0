/*
 * Converts audio blocks between PCM and float sample types. ConvertSampleType passes a block that
 * already has the wanted type to Assign. Otherwise it checks the pair, allocates the output and
 * lets two nested WithSampleType calls pick the ConvertSamples loop for both types. Integers meet
 * as 32-bit values, so only steps between integer and float are scaled.
 */
#include "audio/audio_block.h"
#include "audio/sample_types.h"

#include <cmath>
#include <limits>

namespace
{

// Clips at full scale and rounds towards zero. NaN becomes 0.
template <class Float>
int32_t ToInteger(Float value)
{
    constexpr Float end = 0x1p31;
    const Float scaled = value * end;
    // NaN fails this comparison and becomes 0, so the cast below only sees values that fit. Float
    // can't hold 0x7FFFFFFF exactly, so 1.0 is handled apart and gives that maximum, while -1.0
    // gives exactly -0x80000000.
    Float inside = scaled < end ? scaled : 0;
    inside = inside > -end ? inside : -end;
    return scaled >= end ? std::numeric_limits<int32_t>::max() : static_cast<int32_t>(inside);
}

// Returns whether samples were beyond full scale and could not be stored so. Full scale itself doesn't count.
template <class From, class To>
bool ConvertSamples(const uint8_t *from, size_t count, uint8_t *to)
{
    uint32_t clipped = 0;   // the compiler doesn't vectorize a loop that sets a bool
    for (size_t i = 0; i < count; ++i, from += SampleBytes<From>, to += SampleBytes<To>) {
        const auto sample = From::Load(from);
        if constexpr (IsFloatSample<From> && !IsFloatSample<To>) {
            To::Store(to, ToInteger(sample));
            clipped |= std::abs(sample) > 1 ? 1u : 0u;
        } else if constexpr (!IsFloatSample<From> && IsFloatSample<To>)
            To::Store(to, static_cast<decltype(To::Load(to))>(sample) * 0x1p-31f);
        else
            To::Store(to, sample);
    }
    return clipped != 0;
}

bool HasSampleType(const XWaveFormat &format, uint16_t bits, bool isFloat)
{
    return format->wBitsPerSample == bits &&
           format.GetFormatTag() == (isFloat ? FormatTag::Float : FormatTag::PCM);
}

}   // namespace

bool XAudioBlock::CanConvertSampleType(const XWaveFormat &format, uint16_t bits, bool toFloat)
{
    const uint16_t tag = format.GetFormatTag();
    if (tag != FormatTag::PCM && tag != FormatTag::Float)
        return false;
    // An equal type is accepted even if WithSampleType doesn't know its width.
    return HasSampleType(format, bits, toFloat) ||
           (IsSupportedSampleBits(format->wBitsPerSample, format.IsFloat()) &&
            IsSupportedSampleBits(bits, toFloat));
}

bool XAudioBlock::ConvertSampleType(const XAudioBlock &source, uint16_t bits, bool toFloat)
{
    if (HasSampleType(source.Format, bits, toFloat)) {
        Assign(source, true);
        return true;
    }
    if (!CanConvertSampleType(source.Format, bits, toFloat))
        return false;
    XWaveFormat format = source.Format;
    // In an extensible format, the change to float also resets the valid bits. From 24 valid bits
    // in 32 to 32-bit float, SetBitsPerSample alone would keep 24, as the width stays the same.
    format.SetFormatTag(toFloat ? FormatTag::Float : FormatTag::PCM);
    format.SetBitsPerSample(bits);
    if (!SetFormatAndAllocateFrames(source.Frames(), format))
        return false;
    Used = Capacity();
    const uint64_t samples = format.BytesToSamples(Used);
    // Both results can be ignored, because CanConvertSampleType has accepted both types.
    WithSampleType(source.Format->wBitsPerSample, source.Format.IsFloat(), [&]<class From>() {
        WithSampleType(bits, toFloat, [&]<class To>() {
            HasClipped |= ConvertSamples<From, To>(source.Data(), samples, Data());
        });
    });
    return true;
}
