#include "audio/sample_view.h"

#include "audio/sample_types.h"

#include <algorithm>
#include <cmath>
#include <limits>

namespace
{

// Rounds to an integer with this number of bits, with halves away from zero. The result is in the highest
// bits of the 32.
template <int Bits>
int32_t RoundToInteger(double value)
{
    constexpr double scale = 1u << (Bits - 1);
    const double rounded = value * scale + std::copysign(0.5, value);
    const double clipped = std::min(std::max(rounded, -scale), scale - 1);
    const auto integer = static_cast<int32_t>(value == value ? clipped : 0.0);
    return static_cast<int32_t>(static_cast<uint32_t>(integer) << (32 - Bits));
}

// Returns 0 for values that are no finite numbers. One of them in a filter would spread over its whole
// length.
double ToFinite(double value)
{
    return std::abs(value) <= std::numeric_limits<double>::max() ? value : 0;
}

template <class Type>
void ReadSamples(const uint8_t *from, size_t count, double *values)
{
    for (size_t i = 0; i < count; ++i) {
        const auto sample = Type::Load(from + i * SampleBytes<Type>);
        values[i] = IsFloatSample<Type> ? ToFinite(sample) : sample * 0x1p-31;
    }
}

// Returns whether samples were cut off. Up to two steps above full scale are only rounding or dither.
template <class Type, int Precision, class Value>
bool WriteSamples(const Value *values, size_t count, uint8_t *to)
{
    constexpr double limit = 1 + 2.0 / (1u << (std::min(Type::Bits, 32) - 1));
    uint32_t clipped = 0;   // the compiler doesn't vectorize a loop that sets a bool
    for (size_t i = 0; i < count; ++i) {
        if constexpr (IsFloatSample<Type>) {
            Type::Store(to + i * SampleBytes<Type>, values[i]);
        } else {
            Type::Store(to + i * SampleBytes<Type>, RoundToInteger<Precision>(values[i]));
            clipped |= std::abs(static_cast<double>(values[i])) > limit ? 1u : 0u;
        }
    }
    return clipped != 0;
}

}   // namespace

XSampleView::XSampleView(const XAudioBlock &block, size_t firstSample, std::wstring_view options)
{
    const uint8_t *data = block.Data() + block.Format.SamplesToBytes(firstSample);
    Reset(const_cast<uint8_t *>(data), block.Format, options);
}

void XSampleView::Reset(void *data, const XWaveFormat &format, std::wstring_view options)
{
    SetData(data);
    bits_ = format->wBitsPerSample;
    isFloat_ = format.IsFloat();
    truncates_ = !options.empty() && (bits_ == 16 || bits_ == 24);
}

void XSampleView::SetSample(size_t index, double value)
{
    SetSamples(index, 1, &value);
}

void XSampleView::GetSamples(size_t first, size_t count, double *values) const
{
    const bool known = WithSampleType(bits_, isFloat_, [&]<class Type>() {
        ReadSamples<Type>(data_ + first * SampleBytes<Type>, count, values);
    });
    if (!known)
        std::fill_n(values, count, 0.0);
}

template <class Value>
bool XSampleView::Write(size_t first, size_t count, const Value *values)
{
    bool clipped = false;
    WithSampleType(bits_, isFloat_, [&]<class Type>() {
        uint8_t *to = data_ + first * SampleBytes<Type>;
        clipped = truncates_ ? WriteSamples<Type, 32>(values, count, to)
                             : WriteSamples<Type, std::min(Type::Bits, 32)>(values, count, to);
    });
    return clipped;
}

bool XSampleView::SetSamples(size_t first, size_t count, const double *values)
{
    return Write(first, count, values);
}

bool XSampleView::SetSamples(size_t first, size_t count, const float *values)
{
    return Write(first, count, values);
}
