/*
 * Loads and stores single samples, and turns a bit count and a float flag known only at run time
 * into a type. WithSampleType makes this choice once, so that a loop inside the called function
 * needs no branch for each sample. A change of integer width is a Load by one type and a Store by
 * another, which drops the lower bits without rounding.
 */
#pragma once

#include "audio/wave_format.h"

#include <cstring>

// One type for each sample format, for loops that process many samples of a known type. Integers of any width
// are converted to 32 bits with low bits of 0; floating-point samples are from -1 to 1.

template <class Value>
Value LoadUnaligned(const uint8_t *from)
{
    // Samples in a byte buffer may lie at any address, and memcpy needs no alignment.
    Value value;
    std::memcpy(&value, from, sizeof value);
    return value;
}

struct SampleUInt8 {
    static constexpr int Bits = 8;
    // 8-bit samples are unsigned, with silence at 0x80. Flipping the top bit makes them signed:
    // 0x80 gives 0 and 0xFF gives 0x7F000000.
    static int32_t Load(const uint8_t *from) { return static_cast<int32_t>((*from ^ 0x80u) << 24); }
    static void Store(uint8_t *to, int32_t value)
    {
        *to = static_cast<uint8_t>((static_cast<uint32_t>(value) >> 24) ^ 0x80);
    }
};

struct SampleInt16 {
    static constexpr int Bits = 16;
    static int32_t Load(const uint8_t *from)
    {
        // Widened to unsigned first, since shifting the promoted int could reach its sign bit.
        return static_cast<int32_t>(uint32_t{LoadUnaligned<uint16_t>(from)} << 16);
    }
    static void Store(uint8_t *to, int32_t value)
    {
        const auto top = static_cast<uint16_t>(static_cast<uint32_t>(value) >> 16);
        std::memcpy(to, &top, sizeof top);
    }
};

struct SampleInt24 {
    static constexpr int Bits = 24;
    static int32_t Load(const uint8_t *from)
    {
        // Reads exactly three bytes, so nothing after the last sample is touched. The bytes 56 34
        // 12 give 0x12345600.
        return static_cast<int32_t>(uint32_t{LoadUnaligned<uint16_t>(from)} << 8 | uint32_t{from[2]} << 24);
    }
    static void Store(uint8_t *to, int32_t value)
    {
        const auto low = static_cast<uint16_t>(static_cast<uint32_t>(value) >> 8);
        std::memcpy(to, &low, sizeof low);
        to[2] = static_cast<uint8_t>(static_cast<uint32_t>(value) >> 24);
    }
};

struct SampleInt32 {
    static constexpr int Bits = 32;
    static int32_t Load(const uint8_t *from) { return LoadUnaligned<int32_t>(from); }
    static void Store(uint8_t *to, int32_t value) { std::memcpy(to, &value, sizeof value); }
};

template <class Float>
struct SampleFloat {
    static constexpr int Bits = sizeof(Float) * 8;
    static Float Load(const uint8_t *from) { return LoadUnaligned<Float>(from); }
    static void Store(uint8_t *to, Float value) { std::memcpy(to, &value, sizeof value); }
};

template <class Type>
constexpr size_t SampleBytes = Type::Bits / 8;
// Integer types are recognized by a Load that returns int32_t. decltype doesn't evaluate the call,
// so the null pointer is never read.
template <class Type>
constexpr bool IsFloatSample = !std::is_same_v<decltype(Type::Load(nullptr)), int32_t>;

// Calls the function with the type of the samples as its template argument. Returns false if the format is
// not supported.
template <class Function>
bool WithSampleType(uint32_t bits, bool isFloat, Function &&function)
{
    if (isFloat && bits == 32)
        function.template operator()<SampleFloat<float>>();
    else if (isFloat && bits == 64)
        function.template operator()<SampleFloat<double>>();
    else if (!isFloat && bits == 8)
        function.template operator()<SampleUInt8>();
    else if (!isFloat && bits == 16)
        function.template operator()<SampleInt16>();
    else if (!isFloat && bits == 24)
        function.template operator()<SampleInt24>();
    else if (!isFloat && bits == 32)
        function.template operator()<SampleInt32>();
    else
        return false;
    return true;
}
