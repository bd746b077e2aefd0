#pragma once

#include "core/text/options.h"

#include <algorithm>
#include <cmath>

// Read numbers from the options of effects. An empty option counts as missing.

inline int64_t IntegerOption(const XListElementValue &options, std::wstring_view name,
                             int64_t defaultValue = 0)
{
    constexpr int64_t maxValue = int64_t{1} << 34;   // its product with a byte rate must fit into 64 bits
    const XStr text = options.Value(name);
    return text.IsEmpty() ? defaultValue : std::clamp(text.ToInt64(), -maxValue, maxValue);
}

inline int64_t LengthOption(const XListElementValue &options, std::wstring_view name,
                            int64_t defaultValue = 0)
{
    return std::max<int64_t>(IntegerOption(options, name, defaultValue), 0);
}

inline double DecimalOption(const XListElementValue &options, std::wstring_view name, double defaultValue = 0)
{
    const XStr text = options.Value(name);
    return text.IsEmpty() ? defaultValue : ParseDouble(text);
}

// For options whose value 0 also means the default.
inline double NonZeroOption(const XListElementValue &options, std::wstring_view name, double defaultValue)
{
    const double value = options.DoubleValue(name);
    return value == 0 ? defaultValue : value;
}

inline double DecibelsToFactor(double decibels)
{
    return std::pow(10, decibels / 20);
}

inline double FactorToDecibels(double factor)
{
    return 20 * std::log10(factor);
}

// The largest magnitude of a sample that counts as silence.
inline double SilenceLevel(const XListElementValue &options)
{
    return DecibelsToFactor(NonZeroOption(options, L"dbsilence", -54));
}

// Samples up to this magnitude are the dither of silence, not quiet music.
constexpr double InaudibleLevel = 1.0 / (1 << 14);
