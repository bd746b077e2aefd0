/*
 * Converts blocks to another sample rate. BeginConversion works out the rate, starts resampler_
 * and sets the new format; PassAudioBlock then points each block at the resampled data. While
 * active_ is false, blocks pass unchanged.
 */
#include "effects/format/resample.h"

#include "engine/bases/module_option.h"

#include <algorithm>

namespace
{

// Returns 0 or less if the options contain no valid rate.
int32_t TargetRate(const XListElementValue &options, int32_t inputRate)
{
    // A nonzero "fmin" selects the range and overrides "frequency". With 44100 to 48000, a rate of
    // 96000 becomes 48000 and 32000 becomes 44100.
    const int32_t minRate = options.IntValue(L"fmin");
    return minRate ? std::min(std::max(inputRate, minRate), options.IntValue(L"fmax"))
                   : options.IntValue(L"frequency");
}

// Returns the options for the resampler that was chosen for this effect, if any.
XStr ResamplerOptions(const XListElementValue &options)
{
    XListElementValue resampler;
    const XStr method = options.Value(L"srcmethod"), quality = options.Value(L"srcquality");
    if (!method.IsEmpty())
        resampler.Add(L"srcmethod", method);
    // A quality without a method is ignored.
    if (!method.IsEmpty() && !quality.IsEmpty())
        resampler.Add(L"srcquality", quality);
    return resampler.ToCommandLine();
}

}   // namespace

bool clDSP_Resample::BeginConversion(STQxEncoderFluid &conversion, const XStr &optionText)
{
    const XListElementValue options(optionText);
    input_ = XWaveFormat(*conversion.Info);
    output_ = input_;
    active_ = false;
    const int32_t rate = TargetRate(options, static_cast<int32_t>(input_->nSamplesPerSec));
    if (rate == static_cast<int32_t>(input_->nSamplesPerSec))
        return true;

    const XStr settings = FormatConverterOptions(ResamplerOptions(options));
    // The rate is tested first, because a negative one would turn into a huge unsigned number.
    active_ = rate > 0 && resampler_.Begin(input_, static_cast<uint32_t>(rate), settings);
    // An unsupported rate is reported but does not stop the conversion: output_ holds the rate
    // just for the message, and the audio goes on unchanged.
    if (!active_) {
        output_.SetSamplesPerSec(static_cast<uint32_t>(std::max(rate, 0)));
        ReportUnsupported(input_, output_);
        output_ = input_;
        return true;
    }
    output_.SetSamplesPerSec(static_cast<uint32_t>(rate));
    SetOutputFormat(conversion, output_);
    StdReportDebug(L"DSP Resample is Active:", report_);
    StdReportDebug(L"  Source Audio " + input_.ToText(), report_);
    StdReportDebug(L"  Destination Audio " + output_.ToText(), report_);
    StdReportDebug(L"DSP Resample Settings: " + settings, report_);
    return true;
}

void clDSP_Resample::ReportUnsupported(const XWaveFormat &input, const XWaveFormat &output) const
{
    Fail(L"Error DSP Resample Frequency not supported:");
    Fail(L"  Source Audio " + input.ToText());
    Fail(L"  Destination Audio " + output.ToText());
}

bool clDSP_Resample::PassAudioBlock(STQxAudioBlock &block)
{
    if (!active_)
        return true;
    const XAudioBlock input(block.Data, block.Length, input_, true);
    if (!resampler_.Process(input, block.Last))
        return false;
    XAudioBlock &resampled = resampler_.OutputBlock();
    // The data stays in the resampler's buffer, so the block must be used before the next call.
    block.Data = resampled.Data();
    block.Length = resampled.Used;
    output_.CopyToExtensible(block.Info.WFXEx);
    // Bits per second: 48000 Hz with two 16-bit channels gives 192000 * 8 = 1536000.
    block.Info.bps = static_cast<int32_t>(output_->nAvgBytesPerSec * 8);
    return true;
}
