/*
 * Repacks integer samples between their byte layout and int32_t numbers, and tests or clears the
 * bits beyond a format's valid ones. In each function, WithSampleType turns the bit depth into a
 * type, and the loop then runs on that type, with the sample in the highest bits of an int32_t.
 * For float types the loop is compiled out, so nothing is read or written.
 */
#include "audio/integer_samples.h"

#include "audio/sample_types.h"

#include <algorithm>
#include <limits>

void UnpackSamples(const uint8_t *packed, size_t count, uint32_t bits, int32_t *values)
{
    WithSampleType(bits, false, [=]<class Type> {
        if constexpr (!IsFloatSample<Type>)
            for (size_t i = 0; i < count; ++i)
                values[i] = Type::Load(packed + i * SampleBytes<Type>) >> (32 - Type::Bits);
    });
}

void PackSamples(const int32_t *values, size_t count, uint32_t bits, uint8_t *packed)
{
    WithSampleType(bits, false, [=]<class Type> {
        if constexpr (!IsFloatSample<Type>)
            for (size_t i = 0; i < count; ++i)
                Type::Store(packed + i * SampleBytes<Type>, values[i] << (32 - Type::Bits));
    });
}

// Returns a mask of the bits that are not valid, for a sample with 32 bits.
static int32_t EmptyBits(const XWaveFormat &format)
{
    // With 20 valid bits, 0x7FFFFFFF >> 19 gives 0xFFF, the lowest 12 bits. With 32 valid bits the
    // mask is 0.
    return static_cast<int32_t>(UINT32_MAX >> 1 >> (format.ValidBits() - 1));
}

bool HaveEmptyBits(const uint8_t *packed, size_t count, const XWaveFormat &format)
{
    // Stays 0 for float samples and for a count of 0, so the result is then true.
    int32_t used = 0;
    WithSampleType(format->wBitsPerSample, format.IsFloat(), [&]<class Type> {
        if constexpr (!IsFloatSample<Type>)
            for (size_t i = 0; i < count; ++i)
                used |= Type::Load(packed + i * SampleBytes<Type>);
    });
    return (used & EmptyBits(format)) == 0;
}

void RoundToValidBits(uint8_t *packed, size_t count, const XWaveFormat &format)
{
    const int32_t empty = EmptyBits(format), half = empty / 2 + empty % 2;
    // Samples near full scale are limited first, because adding half would overflow. With a mask
    // of 0xFFF, half is 0x800, and 0x7FFFFFFF becomes 0x7FFFF000.
    const int32_t largest = std::numeric_limits<int32_t>::max() - half;
    WithSampleType(format->wBitsPerSample, format.IsFloat(), [&]<class Type> {
        if constexpr (!IsFloatSample<Type>)
            for (uint8_t *const end = packed + count * SampleBytes<Type>; packed != end;
                 packed += SampleBytes<Type>)
                Type::Store(packed, (std::min(Type::Load(packed), largest) + half) & ~empty);
    });
}
