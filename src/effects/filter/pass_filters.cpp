/*
 * Designs low-pass, high-pass and band-pass filters from frequency options and applies them to the
 * audio. Each Begin computes the taps for its edges, and SetFilter either reports the design error
 * or hands the filter to the shared Process.
 */
#include "effects/filter/pass_filters.h"

static double FrequencyOption(const XListElementValue &options, const wchar_t *name, double defaultValue)
{
    // A frequency that reads as 0 gives the default; negative ones are passed on.
    const int64_t hertz = options.Value(name).ToInt64();
    return hertz ? static_cast<double>(hertz) : defaultValue;
}

bool clDSP_Lowpass::Begin(STQxEncoderFluid &, const XListElementValue &options)
{
    XFIRFilter filter;
    return SetFilter(filter.InitLowpass(input_->nChannels, Taps, input_->nSamplesPerSec,
                                        FrequencyOption(options, L"freq", 20000)),
                     filter);
}

bool clDSP_Highpass::Begin(STQxEncoderFluid &, const XListElementValue &options)
{
    XFIRFilter filter;
    const uint32_t rate = input_->nSamplesPerSec;
    // A high-pass is a band-pass that ends 1 Hz below half the sample rate, at 22049 Hz for 44100
    // Hz.
    const XFIRFilter::Error error = filter.InitBandpass(
        input_->nChannels, Taps, rate, FrequencyOption(options, L"freq", 20), rate / 2 - 1.0);
    // The options set only one edge here, so the message about two swapped edges would not fit.
    return error == XFIRFilter::Error::EdgesSwapped ? Fail(L"Unknown FIR filter error")
                                                    : SetFilter(error, filter);
}

bool clDSP_Bandpass::Begin(STQxEncoderFluid &, const XListElementValue &options)
{
    XFIRFilter filter;
    return SetFilter(filter.InitBandpass(input_->nChannels, Taps, input_->nSamplesPerSec,
                                         FrequencyOption(options, L"freq", 1000),
                                         FrequencyOption(options, L"freq1", 10000)),
                     filter);
}

bool clDSP_FIRFilter::SetFilter(XFIRFilter::Error error, XFIRFilter &filter)
{
    switch (error) {
    case XFIRFilter::Error::SampleRate:
        return Fail(L"Invalid FIR frequency");
    case XFIRFilter::Error::EdgesSwapped:
        return Fail(L"Lower frequency higher than upper freqency");
    case XFIRFilter::Error::Edge:
        return Fail(L"FIR frequency cutoff invalid should be > 0 and < (SampleRate / 2)");
    // Any value without a case above counts as success, so a new error needs its own case.
    default:
        filter_.Init(std::move(filter));
        return true;
    }
}

bool clDSP_FIRFilter::Process(STQxAudioBlock &block)
{
    std::vector<double> &samples = ReadSamples(block);
    filter_.Process(samples, block.Last);
    WriteSamples(block, samples);
    return true;
}
