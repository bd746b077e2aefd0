/*
 * Computes right minus left for each stereo pair, which cancels sound that is equal in both
 * channels; Begin sets the bypass for other channel counts.
 */
#include "effects/filter/karaoke.h"

bool clDSP_Karaoke::Begin(STQxEncoderFluid &, const XListElementValue &options)
{
    removesInstruments_ = options.Contains(L"i");
    bypass_ = input_->nChannels != 2;
    if (bypass_)
        StdReportInfo(L"Karaoke (Voice, Instrument Removal) works only on stereo files.", report_);
    return true;
}

bool clDSP_Karaoke::Process(STQxAudioBlock &block)
{
    std::vector<double> &samples = ReadSamples(block);
    for (size_t i = 0; i < samples.size(); i += 2) {
        // Taken before either sample is overwritten: 0.5 and 0.2 give -0.3 in both, or 0.8 and 0.5
        // with "i".
        const double difference = samples[i + 1] - samples[i];
        for (double &sample : std::span(samples).subspan(i, 2))
            sample = removesInstruments_ ? sample - difference : difference;
    }
    WriteSamples(block, samples);
    return true;
}
