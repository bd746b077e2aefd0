/*
 * Brings a finished track to a target level. Process first mixes the audio to the channel count
 * that will be encoded, because mixing changes the very peaks and loudness that are measured.
 * SetLevel then picks a mode: the adaptive modes change the audio themselves, while the others
 * yield one factor, which is capped, offset and multiplied in at the end.
 */
#include "effects/level/volume_normalize.h"

#include "audio/channel_mixer.h"
#include "audio/speaker_layout.h"
#include "effects/bases/option_values.h"
#include "effects/level/adaptive_gain.h"
#include "effects/level/loudness_analysis.h"

// Smaller deviations than this are not reported to the user.
static constexpr double AudibleDecibels = 1;

bool clDSP_VolumeNormalize::Process(RenderedAudio &audio, const XListElementValue &options)
{
    XWaveFormat format = audio.Format();
    const uint16_t channels = EncodedChannels(format->nChannels);
    // Without a change of the channel count, or if the mixer cannot be set up for it, the audio is
    // levelled in its present format.
    if (channels == format->nChannels || !XAudioChannelMixer::Setup(format, channels))
        return SetLevel(audio, options);
    SetUsualChannels(format, channels);
    XWaveFormat exact = format;   // integers would clip the mix before its level is right
    exact.SetFormatTag(FormatTag::Float);
    exact.SetBitsPerSample(64);
    audio.ConvertTo(exact);
    if (!SetLevel(audio, options))
        return false;
    // Only now do the samples return to their earlier type, with the new channel count.
    audio.ConvertTo(format);
    return true;
}

bool clDSP_VolumeNormalize::SetLevel(RenderedAudio &audio, const XListElementValue &options) const
{
    const XStr mode = options.Value(L"mode").Lower();
    // With a reference loudness, the target is already part of the measured gain. An additional
    // offset from "desiredb" would shift the level twice, so Offset becomes 1.
    const bool hasReference = mode.EndsWith(L"ebu") && !options.Value(L"eburefdb").IsEmpty();
    // A window below 3000 ms is raised to that length.
    const NormalizeSettings settings = {
        .MaxFactor = NonZeroOption(options, L"maxamp", 8),
        .Offset = hasReference ? 1 : DecibelsToFactor(options.DoubleValue(L"desiredb")),
        .Reference = DecimalOption(options, L"eburefdb", -18),
        .WindowMs = std::max<int64_t>(IntegerOption(options, L"adapt_wnd"), 3000)};

    // Stays 1 in the adaptive modes, so that the multiplication at the end is skipped for audio
    // that has already been adjusted.
    double factor = 1;
    if (mode == L"adapt") {
        AdaptGainToPeaks(audio, settings);
    } else if (mode == L"adaptebu") {
        AdaptGainToLoudness(audio, settings);
    } else if (mode == L"fixed") {
        factor = DecibelsToFactor(options.DoubleValue(L"fixed"));
    } else {
        // "reduce" and unknown modes end up at the peak measurement. Only the ReplayGain
        // measurement can return no value, after it has reported why.
        const std::optional<double> measured = mode == L"rg"    ? ReplayGainFactor(audio, settings)
                                               : mode == L"ebu" ? LoudnessFactor(audio, settings)
                                                                : PeakFactor(audio);
        if (!measured)
            return false;
        // The cap comes before the offset: a measured factor of 10 with a maximum of 8 and an
        // offset of 0.5 gives 4, not 5.
        factor = std::min(*measured, settings.MaxFactor) * settings.Offset;
    }
    // A track with a peak of 0.5 and no offset would get the factor 2, which becomes 1 here, so
    // quiet tracks keep their level.
    if (mode == L"reduce")
        factor = std::min(factor, 1.0);

    // A factor of 0 or NaN would destroy the audio, so it counts as "no change" and still
    // succeeds.
    if (factor == 0 || factor == 1 || std::isnan(factor)) {
        StdReportDebug(L"Skipping gain application as 1x multiplication.", report_);
        return true;
    }
    StdReportDebug(L"Performing Fixed Multiply: " + XStr::FromDouble(factor, 6), report_);
    audio.Multiply(factor);
    return true;
}

double clDSP_VolumeNormalize::PeakFactor(RenderedAudio &audio) const
{
    double peak = 0;
    audio.ForEachPiece(audio.Frames(), [&](int64_t first, int64_t count) {
        peak = std::max(peak, PeakOf(audio.ReadSamples(first, count)));
    });
    StdReportDebug(L"Peak value: " + XStr::FromDouble(peak, 6), report_);
    // Silence keeps its level instead of causing a division by zero. A peak of 0.25 gives 4.
    return peak == 0 ? 1 : 1 / peak;
}

std::optional<double> clDSP_VolumeNormalize::ReplayGainFactor(RenderedAudio &audio,
                                                              const NormalizeSettings &settings) const
{
    constexpr wchar_t unsupported[] = L" not supported in this ReplayGain implementation";
    const uint32_t rate = audio.Format()->nSamplesPerSec;
    STGainAnalysis analysis;
    // The analysis is only initialized for mono and stereo. The message below repeats the channel
    // test to find out which of the two conditions failed.
    if (audio.Channels() > 2 || !analysis.InitGainAnalysis(rate)) {
        Fail(audio.Channels() > 2 ? XStr::Printf(L"%d channels%s", audio.Channels(), unsupported)
                                  : XStr::Printf(L"Sample Rate of %u Hz%s", rate, unsupported));
        return std::nullopt;
    }
    double peak = 0;
    audio.ForEachPiece(audio.Frames(), [&](int64_t first, int64_t count) {
        // The second argument is true for the piece that reaches the end of the track.
        analysis.AnalyzeGainBlock(audio.Read(first, count), first + count == audio.Frames());
        peak = std::max(peak, PeakOf(audio.ReadSamples(first, count)));
    });
    constexpr double minGain = -24.03, maxGain = 23.97;
    const double gain = ReplayGainHistogramGain(analysis.Histogram, minGain, maxGain);
    StdReportDebug(
        L"Track ReplayGain: " + clEBUR128::GainText(gain) + L"  Peak: " + XStr::FromDouble(peak, 6), report_);
    // Repeats the cap and the offset of SetLevel, so that the message describes the level that is
    // really applied. A peak of 0.9 with a factor of 2 and no offset gives 1.8, about 5.1 dB too
    // loud. The returned factor itself is still uncapped.
    const double factor = DecibelsToFactor(gain),
                 newPeak = peak * std::min(factor, settings.MaxFactor) * settings.Offset;
    if (const double excess = FactorToDecibels(newPeak); excess >= AudibleDecibels)
        StdReportInfo(DistortedMessage + XStr::FromDouble(excess, 1) +
                          L" dB too loud. \"EBU R128\" prevents that.",
                      report_);
    return factor;
}

double clDSP_VolumeNormalize::LoudnessFactor(RenderedAudio &audio, const NormalizeSettings &settings) const
{
    LevelMeter meter(audio.Format());
    audio.ForEachPiece(audio.Frames(),
                       [&](int64_t first, int64_t count) { meter.Add(audio.ReadSamples(first, count)); });
    const double gain = meter.GainTo(settings.Reference);
    StdReportDebug(XStr::Printf(L"Loudness=%.2fLUFS, TruePeak=%.2fdBFS, dBGain=%.2f", meter.Loudness(),
                                FactorToDecibels(meter.Peak()), gain),
                   report_);
    // The part of the way to the reference that the gain does not cover. For a reference of -18, a
    // loudness of -30 and a gain of 9 dB, 3 dB are missing. If the factor reaches MaxFactor, that
    // cap holds the level back as well, so the message about peaks is left out.
    const double factor = DecibelsToFactor(gain), missing = settings.Reference - meter.Loudness() - gain;
    if (missing >= AudibleDecibels && factor < settings.MaxFactor)
        StdReportInfo(StaysQuieterMessage + XStr::FromDouble(missing, 1) + L" dB.", report_);
    return factor;
}
