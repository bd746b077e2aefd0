#include "effects/bases/block_effect.h"

#include "audio/sample_view.h"
#include "engine/trace.h"

bool BlockEffect::BeginConversion(STQxEncoderFluid &conversion, const XStr &options)
{
    const EntryTrace trace(report_, "BeginConversion");
    input_ = output_ = XWaveFormat(*conversion.Info);
    optionText_ = options;
    position_ = 0;
    bypass_ = false;
    hasClipped_ = false;
    if (!input_->nChannels)
        return Fail(L"Invalid channel count");
    if (!input_->nBlockAlign || !input_->nSamplesPerSec)
        return Fail(L"Unsupported audio format: " + input_.ToText());
    return Begin(conversion, XListElementValue(options));
}

bool BlockEffect::PassAudioBlock(STQxAudioBlock &block)
{
    if (bypass_)
        return true;
    const uint32_t length = block.Length;
    if ((length || block.Last) && !Process(block))
        return false;
    position_ += length;
    output_.CopyToExtensible(block.Info.WFXEx);
    block.Info.Lengthmsec = output_.BytesToMS(block.Length);
    if (!SameWaveFormat(input_, output_))
        block.Info.bps = static_cast<int32_t>(output_->nAvgBytesPerSec * 8);
    return true;
}

void BlockEffect::ChangeFormat(STQxEncoderFluid &conversion, const XWaveFormat &format)
{
    output_ = format;
    SetOutputFormat(conversion, output_);
}

void BlockEffect::ChangeSampleType(STQxEncoderFluid &conversion, uint16_t formatTag, uint16_t bits)
{
    XWaveFormat &format = conversion.NarrowFormat->wBitsPerSample ? conversion.NarrowFormat : output_;
    format.SetFormatTag(formatTag);
    format.SetBitsPerSample(bits);
    SetOutputFormat(conversion, output_);
}

void BlockEffect::ChangeLength(STQxEncoderFluid &conversion, int64_t milliseconds)
{
    SetOutputFormat(conversion, output_);
    info_.Lengthmsec = milliseconds;
}

void BlockEffect::LogFormats(std::wstring_view heading) const
{
    StdReportDebug(heading, report_);
    StdReportDebug(L"  Source Audio " + input_.ToText(), report_);
    StdReportDebug(L"  Destination Audio " + output_.ToText(), report_);
}

std::vector<double> &BlockEffect::ReadSamples(const STQxAudioBlock &block)
{
    samples_.resize(input_.BytesToSamples(static_cast<uint64_t>(input_.AlignBytes(block.Length))));
    XSampleView(block.Data, input_).GetSamples(0, samples_.size(), samples_.data());
    return samples_;
}

void BlockEffect::WriteSamples(STQxAudioBlock &block, std::span<const double> samples)
{
    outputBytes_.resize(output_.SamplesToBytes(samples.size()));
    hasClipped_ |= XSampleView(outputBytes_.data(), output_).SetSamples(0, samples.size(), samples.data());
    block.Data = outputBytes_.data();
    block.Length = static_cast<uint32_t>(outputBytes_.size());
}

void BlockEffect::ReplaceAudio(STQxAudioBlock &block, XAudioBlock &audio)
{
    block.Data = audio.Data();
    block.Length = audio.Used;
    hasClipped_ |= audio.HasClipped;
}
