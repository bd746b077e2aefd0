/*
 * Changes the sample type of the audio by plain conversion, with dither, or with rounding. Begin
 * picks the output type and the way to reach it, and Process follows that choice for each block.
 * NarrowFormat in the conversion links two instances: one with "keeppeaks" stores its input format
 * there, and a later one with "restore" takes it out again.
 */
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
    // The limit's own option wins over "depth", and that over the default. Depths outside 8 to 64
    // become 16.
    const int64_t bits = !own.IsEmpty() ? own.ToInt64() : !both.IsEmpty() ? both.ToInt64() : defaultValue;
    return {bits < 8 || bits > 64 ? 16 : bits,
            both.Contains(L"float") || both.Contains(L"double") || own.Contains(L"float")};
}

// Returns the nearest supported sample type in the range.
SampleType ChooseType(SampleType input, SampleType min, SampleType max)
{
    const int64_t bits = input.Bits > max.Bits ? max.Bits : std::max(input.Bits, min.Bits);
    // If both limits name the same kind of number, that kind is used; otherwise the input keeps
    // its own. A 24-bit integer input with float limits of 32 and 64 becomes 32-bit float.
    const bool isFloat = min.IsFloat == max.IsFloat ? min.IsFloat : input.IsFloat;
    if (bits > 32 && (isFloat || min.IsFloat))
        return {64, true};
    // Rounds up to whole bytes, so 20 bits become 24; integers end at 32 bits, and smaller types
    // can't be float.
    return {std::min<int64_t>((bits + 7) / 8 * 8, 32), isFloat && bits >= 32};
}

}   // namespace

bool clDSP_BitDepth::Begin(STQxEncoderFluid &conversion, const XListElementValue &options)
{
    rounds_ = options.Contains(L"restore");
    if (rounds_) {
        Restore(conversion);
        return true;
    }
    // After "keeppeaks" the audio is only held in floating point, so the choice starts from the
    // format it had before.
    const bool isInFloat = conversion.NarrowFormat->wBitsPerSample;
    const XWaveFormat before = isInFloat ? conversion.NarrowFormat : input_;
    const auto [bits, isFloat] =
        ChooseType({before->wBitsPerSample, before.IsFloat()}, ReadLimit(options, L"mindepth", 8),
                   ReadLimit(options, L"maxdepth", 64));
    bypass_ = bits == before->wBitsPerSample && isFloat == before.IsFloat();
    if (!bypass_)
        ChangeSampleType(conversion, isFloat ? FormatTag::Float : FormatTag::PCM,
                         static_cast<uint16_t>(bits));
    if (options.Contains(L"keeppeaks"))
        conversion.NarrowFormat = input_;
    if (bypass_)
        return true;

    const bool losesBits = before.IsFloat() || bits < before->wBitsPerSample;
    const XStr dither = losesBits && bits <= 24 ? options.Value(L"dither") : XStr();
    dither_ = dither.Contains(L"rpdf")   ? Dither::Rectangular
              : dither.Contains(L"tpdf") ? Dither::Triangular
                                         : Dither::None;
    // For 16 bits this is 1 / 32767.5, the scale for the noise from NextNoise.
    step_ = 1 / (std::ldexp(1, static_cast<int>(bits) - 1) - 0.5);
    previousRandom_ = 0;
    LogFormats(L"DSP Set Bits is Active:");
    if (dither_ != Dither::None)
        StdReportDebug(dither_ == Dither::Triangular ? L"  Dithering using: Triangular (TPDF)"
                                                     : L"  Dithering using: Rectangle (RPDF)",
                       report_);
    return true;
}

void clDSP_BitDepth::Restore(STQxEncoderFluid &conversion)
{
    // Taking the format out also clears it, so later effects no longer find a stored one.
    const XWaveFormat narrow = std::exchange(conversion.NarrowFormat, {});
    XWaveFormat format = input_;
    format.SetFormatTag(narrow.GetFormatTag());
    format.SetValidBits(narrow.ValidBits(), narrow->wBitsPerSample);
    bypass_ = SameWaveFormat(format, input_);
    ChangeFormat(conversion, format);
}

double clDSP_BitDepth::NextNoise()
{
    constexpr uint32_t range = 1 << 24;
    const double random = XRandom::Next(range) / double{range - 1};
    if (dither_ == Dither::Rectangular)
        return -random;
    const double centred = 2 * random - 1;
    // Half the difference of this random number and the one before: 0.6 after -0.2 gives 0.4. The
    // number must therefore survive between calls.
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
    std::vector<double> &samples = ReadSamples(block);
    for (double &sample : samples) {
        // Checked before the noise is added, so that noise alone does not count as clipping.
        hasClipped_ |= !output_.IsFloat() && std::abs(sample) > 1;
        sample += NextNoise() * step_;
    }
    WriteSamples(block, samples);
    return true;
}
