#include "apps/ripper/state/tracks/rip_status.h"

#include "ui/models/formatters.h"

#include <QStringList>

namespace
{

using Icon = RipStatus::Icon;

RipStatus singleMark(Icon icon, const QString &text, Tone tone = Tone::Normal)
{
    return {.marks = {{icon, text, tone}}, .description = text};
}

RipStatus describeVerification(const RipResult &result)
{
    // If the cell also shows whether the rip is secure, there is only room for the abbreviation.
    const bool isOnlyMark = result.Secure == SecureStatus::None;
    if (result.Confidence < 0) {
        const bool isSecure = !isOnlyMark && result.Secure != SecureStatus::Insecure;
        const QString text = QString(isOnlyMark ? "Inaccurate (%1)" : "CV (%1)").arg(-result.Confidence);
        return {.marks = {{Icon::Error, text, isSecure ? Tone::Warning : Tone::Bad}},
                .description = QString("Inaccurate: differs from the rips in Corrivex (confidence %1).")
                                   .arg(-result.Confidence)};
    }
    return {.marks = {{Icon::Unknown, isOnlyMark ? "Not in Corrivex" : "CV", Tone::Secondary}},
            .description = result.Confidence == 0 ? "Not compared with Corrivex." : "Not in Corrivex."};
}

RipStatus describeResult(const RipResult &result)
{
    if (result.IsAccurate()) {
        RipStatus status = singleMark(Icon::Accurate, QString("Accurate (%1)").arg(result.Confidence));
        status.description =
            QString("Accurate: the same as the rips in Corrivex (confidence %1).").arg(result.Confidence);
        return status;
    }
    if (result.IsVerified()) {
        RipStatus status =
            singleMark(Icon::OtherPressing, QString("Other Pressing (%1)").arg(result.Confidence));
        status.description =
            QString("The same as the rips in Corrivex (confidence %1), but shifted by %2 samples. "
                    "This is another pressing of the disc, or the drive's offset is wrong.")
                .arg(result.Confidence)
                .arg(result.PressingOffset);
        return status;
    }
    if (result.InterpolatedFrames > 0) {
        RipStatus status = singleMark(Icon::Warning, QString("Bridged (%1)").arg(result.InterpolatedFrames));
        status.description =
            QString("Frames that could not be read, and were bridged: %1.").arg(result.InterpolatedFrames);
        return status;
    }
    RipStatus status = describeVerification(result);
    const auto add = [&](const RipStatus::Mark &mark, const char *description) {
        status.marks.push_back(mark);
        status.description += description;
    };
    if (result.Secure == SecureStatus::Secure)
        add({Icon::Secure, "Secure"}, " Secure: every reading agreed.");
    else if (result.Secure == SecureStatus::SecureAfterReReading)
        add({Icon::Warning, "Secure"}, " Secure, after some frames were read again.");
    else if (result.Secure == SecureStatus::Insecure)
        add({Icon::Insecure, "Insecure", Tone::Bad}, " Insecure: some frames could not be read reliably.");
    return status;
}

RipStatus::Bar describeProgress(const TrackInfo &track)
{
    using namespace RipProgress;
    const int32_t done = track.status == TrackStatus::Encoding ? track.encodeDone : track.ripDone;
    const int percent = done & PercentMask;
    const auto withPercent = [&](const QString &text) {
        return RipStatus::Bar{QString("%1 %2%").arg(text).arg(percent, 2), percent};
    };
    const auto borderIf = [&](int32_t flag, Tone tone) {
        return done & flag ? std::optional(tone) : std::nullopt;
    };
    switch (track.status) {
    case TrackStatus::FirstPass:
        return withPercent("Pass 1 Ripping");
    case TrackStatus::SecondPass:
        return withPercent("Pass 2 Ripping");
    case TrackStatus::UltraPasses: {
        RipStatus::Bar bar = withPercent(QString("Ultra Secure (%1)").arg(done >> UltraPassShift & 0xFF));
        bar.border = borderIf(UltraFoundBadFrames, Tone::Link);
        return bar;
    }
    case TrackStatus::ReReading:
        return {QString("Re-Rip [%1 frames]").arg(done >> OpenFramesShift & OpenFramesMask), 0, percent,
                borderIf(GaveUp, Tone::Bad)};
    case TrackStatus::Encoding:
        return withPercent(track.encodingOnCPU > 0 ? QString("CPU%1 Encoding").arg(track.encodingOnCPU)
                                                   : "Encoding");
    case TrackStatus::Playing:   // see StartCDPreview
        return {"Playing " + CDTimeFormatter::format(static_cast<uint32_t>(done) / 256 / 1000), percent};
    default:
        return withPercent("Ripping");
    }
}

// Returns None if there is no result for the track.
Icon resultIcon(const RipResult &result)
{
    if (result.IsAccurate())
        return Icon::Accurate;
    if (result.IsVerified())
        return Icon::OtherPressing;
    switch (result.Secure) {
    case SecureStatus::Secure:
        return Icon::Secure;
    case SecureStatus::SecureAfterReReading:
        return Icon::Warning;
    default:
        return result.Secure == SecureStatus::Insecure || result.Confidence < 0 ||
                       result.InterpolatedFrames > 0
                   ? Icon::Error
                   : Icon::None;
    }
}

RipStatus describeTotals(const std::vector<Icon> &completed)
{
    constexpr struct {
        Icon icon;
        const char *word;
        const char *remark;
    } groups[] = {{Icon::Accurate, "Accurate", ""},
                  {Icon::OtherPressing, "Other Pressing", ""},
                  {Icon::Secure, "Secure", ""},
                  {Icon::Warning, "Secure", " (Warning)"},
                  {Icon::Error, "Inaccurate", ""}};
    RipStatus status;
    QStringList descriptions;
    for (const auto &[icon, word, remark] : groups) {
        const auto count = std::ranges::count(completed, icon);
        if (count == 0)
            continue;
        const QString text = QString("%1 %2").arg(count).arg(word);
        const bool isAll = count == std::ssize(completed);
        status.marks.push_back({icon, isAll ? text : QString::number(count), Tone::Normal, !isAll});
        descriptions << text + remark;
    }
    status.description = descriptions.join(", ");
    return status;
}

}   // namespace

RipStatus describeTrackStatus(const TrackInfo &track)
{
    switch (track.status) {
    case TrackStatus::Idle:
        return track.result == RipResult() ? RipStatus() : describeResult(track.result);
    case TrackStatus::Complete:
        return track.result == RipResult() ? singleMark(Icon::Secure, "Complete")
                                           : describeResult(track.result);
    case TrackStatus::Queued:
        return singleMark(Icon::Queued, "Queued", Tone::Secondary);
    case TrackStatus::Cancelling:
        return singleMark(Icon::None, "Cancelling");
    case TrackStatus::Error:
        return singleMark(Icon::Error, "Error", Tone::Bad);
    default: {
        const RipStatus::Bar bar = describeProgress(track);
        return {.bar = bar, .description = bar.text};
    }
    }
}

RipStatus describeDiscStatus(const std::vector<TrackInfo> &tracks, CVStatus inDatabase)
{
    std::vector<Icon> completed;
    for (const TrackInfo &track : tracks)
        if (track.status == TrackStatus::Complete)
            completed.push_back(resultIcon(track.result));
    if (std::ranges::any_of(tracks, IsBeingRead, &TrackInfo::status))
        return singleMark(
            Icon::None,
            QString(completed.size() == 1 ? "Ripped %1 Track" : "Ripped %1 Tracks").arg(completed.size()));
    if (inDatabase == CVStatus::InDatabase)
        return singleMark(Icon::Accurate, "CD in Corrivex");
    if (inDatabase == CVStatus::NotInDatabase)
        return singleMark(Icon::Unknown, "Not in Corrivex");
    return describeTotals(completed);
}
