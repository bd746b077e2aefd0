#include "effects/format/bit_depth.h"

#include "core/random.h"

#include <algorithm>
#include <cmath>
#include <utility>

namespace
{

struct SampleType {
    int64_t Bits;
    bool IsFloat;
};

SampleType ReadLimit(const XListElementValue &options, const wchar_t *name, int64_t defaultValue)
{
    const XStr both = options.Value(L"depth"), own = options.Value(name);
    const int64_t bits = !own.IsEmpty() ? own.ToInt64() : !both.IsEmpty() ? both.ToInt64() : defaultValue;
    return {bits < 8 || bits > 64 ? 16 : bits,
            both.Contains(L"float") || both.Contains(L"double") || own.Contains(L"float")};
}

// Returns the nearest supported sample type in the range.
SampleType ChooseType(SampleType input, SampleType min, SampleType max)
{
    const int64_t bits = input.Bits > max.Bits ? max.Bits : std::max(input.Bits, min.Bits);
    const bool isFloat = min.IsFloat == max.IsFloat ? min.IsFloat : input.IsFloat;
    if (bits > 32 && (isFloat || min.IsFloat))
        return {64, true};
    return {std::min<int64_t>((bits + 7) / 8 * 8, 32), isFloat && bits >= 32};
}

}   // namespace

bool clDSP_BitDepth::Begin(STQxEncoderFluid &conversion, const XListElementValue &options)
{
    const auto [bits, isFloat] =
        ChooseType({input_->wBitsPerSample, input_.IsFloat()}, ReadLimit(options, L"mindepth", 8),
                   ReadLimit(options, L"maxdepth", 64));
    XWaveFormat format = input_;
    format.SetFormatTag(isFloat ? FormatTag::Float : FormatTag::PCM);
    format.SetBitsPerSample(static_cast<uint16_t>(bits));
    if (options.Contains(L"keeppeaks"))
        conversion.NarrowFormat = input_;
    const XWaveFormat &original = conversion.NarrowFormat;
    rounds_ = options.Contains(L"restore") && original->wBitsPerSample;
    if (rounds_) {
        format.SetFormatTag(original.GetFormatTag());
        format.SetValidBits(original.ValidBits(), original->wBitsPerSample);
    }
    bypass_ = format->wBitsPerSample == input_->wBitsPerSample && format.IsFloat() == input_.IsFloat();
    if (bypass_)
        return true;
    ChangeFormat(conversion, format);

    const bool losesBits = input_.IsFloat() || bits < input_->wBitsPerSample;
    const XStr dither = losesBits && bits <= 24 ? options.Value(L"dither") : XStr();
    dither_ = dither.Contains(L"rpdf")   ? Dither::Rectangular
              : dither.Contains(L"tpdf") ? Dither::Triangular
                                         : Dither::None;
    previousRandom_ = 0;
    LogFormats(L"DSP Set Bits is Active:");
    if (dither_ != Dither::None)
        StdReportDebug(dither_ == Dither::Triangular ? L"  Dithering using: Triangular (TPDF)"
                                                     : L"  Dithering using: Rectangle (RPDF)",
                       report_);
    return true;
}

double clDSP_BitDepth::NextNoise()
{
    constexpr uint32_t range = 1 << 24;
    const double random = XRandom::Next(range) / double{range - 1};
    if (dither_ == Dither::Rectangular)
        return -random;
    const double centred = 2 * random - 1;
    return (centred - std::exchange(previousRandom_, centred)) / 2;
}

bool clDSP_BitDepth::Process(STQxAudioBlock &block)
{
    if (rounds_) {
        WriteSamples(block, ReadSamples(block));
        return true;
    }
    if (dither_ == Dither::None) {
        if (!converted_.ConvertSampleType(AudioOf(block), output_->wBitsPerSample, output_.IsFloat()))
            return Fail(L"Error converting audio data.");
        ReplaceAudio(block, converted_);
        return true;
    }
    const double step = 1 / (std::ldexp(1, output_->wBitsPerSample - 1) - 0.5);
    std::vector<double> &samples = ReadSamples(block);
    for (double &sample : samples) {
        hasClipped_ |= std::abs(sample) > 1;
        sample += NextNoise() * step;
    }
    WriteSamples(block, samples);
    return true;
}
