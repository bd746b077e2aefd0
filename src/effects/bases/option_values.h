#pragma once

#include "core/text/options.h"

#include <algorithm>
#include <cmath>

// The numbers in the options of effects. One that is empty counts as absent.

inline int64_t IntegerOption(const XListElementValue &options, std::wstring_view name, int64_t otherwise = 0)
{
    constexpr int64_t Largest = int64_t{1} << 34;   // times a byte rate it still fits
    const XStr text = options.Value(name);
    return text.IsEmpty() ? otherwise : std::clamp(text.ToInt64(), -Largest, Largest);
}

inline int64_t LengthOption(const XListElementValue &options, std::wstring_view name, int64_t otherwise = 0)
{
    return std::max<int64_t>(IntegerOption(options, name, otherwise), 0);
}

inline double DecimalOption(const XListElementValue &options, std::wstring_view name, double otherwise = 0)
{
    const XStr text = options.Value(name);
    return text.IsEmpty() ? otherwise : ParseDouble(text);
}

// For those of which 0 means the default, too.
inline double NonZeroOption(const XListElementValue &options, std::wstring_view name, double otherwise)
{
    const double value = options.DoubleValue(name);
    return value == 0 ? otherwise : value;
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
