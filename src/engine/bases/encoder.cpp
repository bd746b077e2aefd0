/*
 * Runs a conversion on behalf of a derived encoder. BeginConversion parses the settings, resets
 * the state and calls Begin. EncodeBlock then converts each block from source_ to output_ before
 * Encode receives it, and EndConversion finishes through End. SetSpeakers compares output_ with
 * source_, so it has to follow SetOutputFormat. The flag begun_ connects the stages: unless Begin
 * succeeded, blocks are refused and the end counts as failed.
 */
#include "engine/bases/encoder.h"

#include "audio/audio_texts.h"
#include "audio/integer_samples.h"
#include "audio/sample_view.h"
#include "audio/speaker_layout.h"
#include "engine/trace.h"

#include <algorithm>

bool clEncoder::Get(std::wstring_view name, STModuleValue &value)
{
    StdReportDebug(name, report_, "Get");
    const EncoderDescription &about = Describe();
    if (name == Property::Extension) {
        value.Text1 = about.Extension;
        return true;
    }
    if (name == Property::ComponentVersion) {
        value.Text1 = ComponentVersion();
        return !value.Text1.IsEmpty();
    }
    if (name == Property::PlannedOutputs && value.Data) {
        PlanOutputs(XListElementValue(value.Text1), *static_cast<STPlannedOutputs *>(value.Data));
        return true;
    }
    if (name == Property::IsLossless)
        return about.IsLossless;
    if (name == Property::HasClipped)
        return converter_.HasClipped() || converter_.HasClippedMix();
    // A clipped mix sets both this property and HasClipped, other clipping only HasClipped.
    if (name == Property::ChangesLevel)
        return converter_.HasClippedMix();
    if (name == Property::Options)
        return DescribeOption(about.Options, value);
    if (name == Property::EncodedChannels) {
        constexpr uint16_t max = XAudioChannelMixer::MaxChannels;
        const XListElementValue options(value.Text1);
        // Asks for both extremes to find the limits. An encoder that turns 1 channel into 2 and
        // the maximum into 6 returns 2 and 6. If both come back unchanged there is no limit, and
        // the result is false.
        value.InValue = EncodedChannels(options, 1);
        value.OutValue = EncodedChannels(options, max);
        return value.InValue != 1 || value.OutValue != max;
    }
    if (name == Property::NeedHQAudio)
        return NeedsHighQuality(XListElementValue(value.Text1));
    if (name == Property::GetEstimatedFileSize && value.Data) {
        value.OutValue = EstimateFileSize(XListElementValue(value.Text1),
                                          *static_cast<STQxAudioInfo *>(value.Data), value.InValue);
        // An estimate of 0 counts as no answer.
        return value.OutValue != 0;
    }
    if (name == Property::RequiresDSP && about.RequiredEffect) {
        value.Text2 = about.RequiredEffect;
        return true;
    }
    // Names not handled above are true if the encoder's description lists them as flags.
    return std::ranges::find(about.Flags, name) != about.Flags.end();
}

bool clEncoder::Set(std::wstring_view name, STModuleValue &value)
{
    StdReportDebug(name, report_, "Set");
    if (name == Property::BatchID)
        batchId_ = value.Number;
    else if (name == Property::EventQuit)
        quitEvent_ = value.Text1;
    else if (name == Property::EventPause)
        pauseEvent_ = value.Text1;
    else
        return false;
    return true;
}

bool clEncoder::BeginConversion(STQxEncoderFluid &conversion)
{
    const EntryTrace trace(report_, "BeginConversion");
    // Cleared before the checks, so that after an early failure EncodeBlock can't continue with
    // the state of a previous conversion.
    begun_ = false;
    if (conversion.Destination.IsEmpty() || !conversion.Info ||
        (conversion.Destination == L"[memory]" && !CanEncodeToMemory()))
        return Fail(L"Error unable to encode.", "BeginConversion");
    StdReportDebug(L"Converting to '" + conversion.Destination + L"' encoder settings '" + conversion.Args +
                       L"'",
                   report_);
    options_.Parse(conversion.Args);
    source_ = XWaveFormat(*conversion.Info);
    // The default is to pass the format through. This and the resets below must precede Begin, or
    // they would undo what it sets up.
    output_ = source_;
    converter_.Reset();
    newRearCentre_.reset();
    converterOptions_ = FormatConverterOptions();
    begun_ = Begin(conversion);
    return begun_;
}

// Lossy codecs lose all audio around a sample that is not a number. GetSamples returns 0 for it.
static void SilenceInvalidSamples(XAudioBlock &audio)
{
    std::vector<double> samples(audio.Format.BytesToSamples(audio.Used));
    XSampleView view(audio);
    view.GetSamples(0, samples.size(), samples.data());
    view.SetSamples(0, samples.size(), samples.data());
}

bool clEncoder::EncodeBlock(STQxAudioBlock &block)
{
    if (!begun_)
        return false;
    // An empty block still goes through if it is the last one, because the converter and the
    // encoder learn of the end from it.
    if (!block.Length && !block.Last)
        return true;
    // With 20 valid bits in samples of 24, for example, this rounds the block's own data in place
    // before the conversion.
    if (source_.ValidBits() < source_->wBitsPerSample)   // effects may have used all bits
        RoundToValidBits(block.Data, source_.BytesToSamples(block.Length), source_);
    const XAudioBlock input(block.Data, block.Length, source_, true);
    if (!converter_.Convert(input, output_, block.Last, converterOptions_))
        return Fail(L"Error converting audio data.", "EncodeBlock");
    XAudioBlock &converted = converter_.OutputBlock();
    // Integer samples can't hold such values, and lossless encoders get the samples as they are.
    if (output_.IsFloat() && !Describe().IsLossless)
        SilenceInvalidSamples(converted);
    if (!newRearCentre_)
        return Encode(converted, block);
    XAudioBlock reordered(converted.Data(), converted.Used, converted.Format, false);
    MoveRearCentre(reordered, *newRearCentre_);
    return Encode(reordered, block);
}

bool clEncoder::EndConversion(STQxEncoderFluid &conversion, bool &writeTags)
{
    const EntryTrace trace(report_, "EndConversion");
    writeTags = !IsNoFileExtension(Describe().Extension);
    // End comes first in the condition so that it runs even after a failed start. The other way
    // round, it would be skipped then.
    return End(conversion) && begun_;
}

bool clEncoder::SetOutputFormat(const XWaveFormat &output)
{
    output_ = output;
    // Setup reads converterOptions_, so changes to them belong before this call.
    return converter_.Setup(source_, output_, converterOptions_);
}

bool clEncoder::SetSpeakers(uint32_t channelMask)
{
    const bool isMixed = output_->nChannels != source_->nChannels;   // to the usual speakers
    // A mask of 0 stands for a number of channels without a layout.
    if (!channelMask)
        return Fail(XStr::Printf(L"Error this format does not accept %d channels.", output_->nChannels));
    // After a mix the source's speakers no longer matter, so only unmixed audio is compared with
    // the mask.
    if (!isMixed && !FitsLayout(source_, channelMask))
        return Fail(L"Error this format does not accept the channels '" + FormatSpeakers(source_) + L"'.");
    // In 6.1 audio, the rear centre comes before side speakers, but after rear ones.
    constexpr uint32_t sides = 0x600;
    // For the mask 0x70F, & 0x600 leaves both side speakers, so the rear centre shall come before
    // them. For 0x13F nothing is left, and it shall come last. Mixed audio counts as having it
    // last already.
    const bool isBefore = !isMixed && HasRearBeforeSides(source_), shallBeBefore = channelMask & sides;
    if (output_->nChannels == 7 && isBefore != shallBeBefore)
        newRearCentre_ = shallBeBefore ? RearCentre::BeforeSides : RearCentre::AfterSides;
    return true;
}

bool clEncoder::Fail(std::wstring_view message, const char *function) const
{
    StdReportError(message, report_, function);
    return false;
}

// In a line of its own, since programs compare the messages.
bool clEncoder::FailForSampleType(std::wstring_view message, const char *function) const
{
    Fail(message, function);
    return Fail(L"Add the effect \"Bit Depth\" with at most 24 bit, which converts such files.");
}

XWaveFormat ChooseFormat(const XListElementValue &options, const XWaveFormat &source)
{
    // Starts from the source, so whatever the options leave out, or give as 0, keeps the source's
    // value. Only the tag starts as PCM.
    XWaveFormat format = source;
    format.SetFormatTag(FormatTag::PCM);
    format.ClearExtraBytes();
    if (const int channels = options.IntValue(L"channels"))
        SetUsualChannels(format, static_cast<uint16_t>(channels));
    if (const int rate = options.IntValue(L"freq"))
        format.SetSamplesPerSec(static_cast<uint32_t>(rate));
    const XStr bits = options.Value(L"bits");
    const bool isFloat = bits.Equals(L"float", true), isDouble = bits.Equals(L"64float", true);
    // The two names are tested before the number: "64float" gives 64 bits and "float" 32, whereas
    // "24" sets 24 bits and stays PCM.
    if (isFloat || isDouble)
        format.SetBitsPerSample(isDouble ? 64 : 32);
    else if (bits.ToInt64())
        format.SetBitsPerSample(static_cast<uint16_t>(bits.ToInt64()));
    // A float source remains float only if no number of bits is given. With "16" it becomes PCM.
    if (isFloat || isDouble || (source.IsFloat() && !bits.ToInt64()))
        format.SetFormatTag(FormatTag::Float);
    return format;
}
