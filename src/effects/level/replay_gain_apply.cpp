/*
 * Applies the loudness gain that the source's tags already state, as one constant factor for the
 * whole track. Begin reads the tags, lets ChooseFactor turn gain and peak into factor_, and then
 * removes the gain fields from the conversion's tags, since they would no longer fit the changed
 * audio. Process depends on that factor and only multiplies.
 */
#include "effects/level/replay_gain_apply.h"

#include "effects/bases/option_values.h"
#include "tags/common_names.h"
#include "tags/tag.h"

bool clDSP_ReplayGainApply::Get(std::wstring_view name, STModuleValue &value)
{
    // factor_ is 1 until Begin has run, so the answer for ChangesLevel can differ before and after
    // it.
    return name == Property::SendOverReplayGainTags || name == Property::KeepsSound ||
           name == Property::SetsLevel || (name == Property::ChangesLevel && factor_ > 1) ||
           BlockEffect::Get(name, value);
}

bool clDSP_ReplayGainApply::Begin(STQxEncoderFluid &conversion, const XListElementValue &options)
{
    if (!options.Contains(L"noclac") || options.Contains(L"writetag")) {
        StdReportInfo(
            L"Please use ReplayGain DSP, not ReplayGain (Apply) DSP, to scan ReplayGain information.",
            report_);
        StdReportInfo(L"Scanning functionality of ReplayGain (Apply) is no longer supported.", report_);
    }
    NTag tags;
    tags.FromRaw(conversion.TagData);
    XStr gain, peak;
    // Any mode other than 0 leaves both texts empty here, which selects the album values below.
    if (options.IntValue(L"mode") == 0) {
        gain = tags.GetValue(L"replaygain_track_gain");
        peak = tags.GetValue(L"replaygain_track_peak");
    }
    // This also serves tracks without a track gain. The track peak is then kept unless an album
    // peak replaces it.
    if (gain.IsEmpty()) {
        gain = tags.GetValue(L"replaygain_album_gain");
        if (const XStr albumPeak = tags.GetValue(L"replaygain_album_peak"); !albumPeak.IsEmpty())
            peak = albumPeak;
    }
    ChooseFactor(gain, peak, options);
    bypass_ = factor_ == 1;

    // The fields are removed even if the factor is 1. This has to follow the reading above.
    for (const wchar_t *name : ReplayGainFields)
        tags.RemoveByName(name);
    tags.RemoveByName(L"iTunNORM");
    conversion.TagData = tags.ToRaw();
    return true;
}

void clDSP_ReplayGainApply::ChooseFactor(const XStr &gain, const XStr &peak, const XListElementValue &options)
{
    const bool isRequired = options.Contains(L"failconversion");
    if (gain.IsEmpty() && isRequired)
        Fail(L"Required ReplayGain information is missing.");
    const double decibels = gain.IsEmpty() ? options.DoubleValue(L"nonactivedb")
                                           : ParseDouble(gain) + options.DoubleValue(L"activedb");
    factor_ = DecibelsToFactor(decibels);
    StdReportInfo(XStr::Printf(L"Calculated gain value: %f dB", decibels), report_);

    if (!options.Contains(L"peaklimit"))
        return;
    if (peak.IsEmpty() && isRequired)
        Fail(L"Required ReplayGain peak information is missing.");
    const double maxPeak = DecibelsToFactor(options.DoubleValue(L"peaklimit"));
    // The limit only ever lowers the factor. With a peaklimit of 0 dB, maxPeak is 1, so a level of
    // 0.8 allows at most 1.25. The test for a positive level also prevents a division by zero.
    if (const double level = ParseDouble(peak); level > 0 && factor_ > maxPeak / level) {
        factor_ = maxPeak / level;
        StdReportInfo(XStr::Printf(L"Applying peak limit, gain reduced to %f dB", FactorToDecibels(factor_)),
                      report_);
    }
}

bool clDSP_ReplayGainApply::Process(STQxAudioBlock &block)
{
    std::vector<double> &samples = ReadSamples(block);
    for (double &sample : samples)
        sample *= factor_;
    WriteSamples(block, samples);
    return true;
}
