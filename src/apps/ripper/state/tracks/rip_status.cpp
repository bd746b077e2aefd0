/*
 * Turns the state of a track, or of all tracks together, into what a status cell shows: either
 * marks with icons and texts or a progress bar, and a longer description. For a track, its status
 * decides whether the result of a rip or the progress of a running one is described. For the disc,
 * a rip in progress comes first, then whether Corrivex has the disc, and last the totals, which
 * sort finished tracks into groups. Nothing is kept between calls, so the caller has to ask again
 * when a track changes.
 */
#include "apps/ripper/state/tracks/rip_status.h"

#include "ui/models/formatters.h"
#include "ui/models/text.h"

#include <QStringList>

namespace
{

using Icon = RipStatus::Icon;

RipStatus singleMark(Icon icon, const QString &text, Tone tone = Tone::Normal)
{
    return {.marks = {{icon, text, tone}}, .description = text};
}

// Describes only the comparison with Corrivex, for results that didn't match. The sign of the
// confidence tells the cases apart: a negative one is a mismatch, so that -3 is shown as
// "Inaccurate (3)", or as "CV (3)" beside a mark for security.
RipStatus describeVerification(const RipResult &result)
{
    // If the cell also shows whether the rip is secure, there is only room for the abbreviation.
    const bool isOnlyMark = result.Secure == SecureStatus::None;
    if (result.Confidence < 0) {
        // A mismatch is only a warning if the track was read securely, even if that took more
        // readings, since the difference then hardly comes from reading errors.
        const bool isSecure = !isOnlyMark && result.Secure != SecureStatus::Insecure;
        const QString text = QString(isOnlyMark ? "Inaccurate (%1)" : "CV (%1)").arg(-result.Confidence);
        return {.marks = {{Icon::Error, text, isSecure ? Tone::Warning : Tone::Bad}},
                .description = QString("Inaccurate: differs from the rips in Corrivex (confidence %1).")
                                   .arg(-result.Confidence)};
    }
    // The mark is the same whether or not a comparison took place. Only the description tells the
    // two cases apart.
    return {.marks = {{Icon::Unknown, isOnlyMark ? "Not in Corrivex" : "CV", Tone::Secondary}},
            .description = result.Confidence == 0 ? "Not compared with Corrivex." : "Not in Corrivex."};
}

// The order of the tests decides what is shown. A match with Corrivex outranks everything else, so
// that neither bridged frames nor the security of the readings are mentioned then. Only the last
// part can combine two marks.
RipStatus describeResult(const RipResult &result)
{
    if (result.IsAccurate()) {
        RipStatus status = singleMark(Icon::Accurate, QString("Accurate (%1)").arg(result.Confidence));
        status.description =
            QString("Accurate: the same as the rips in Corrivex (confidence %1).").arg(result.Confidence);
        return status;
    }
    // Has to come after the test for an accurate rip, as this one is for matches that are shifted
    // by PressingOffset samples.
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
    // Bridged frames hide a mismatch: with 4 of them and a confidence of -2, the cell shows
    // "Bridged (4)" and not "Inaccurate (2)".
    if (result.InterpolatedFrames > 0) {
        RipStatus status = singleMark(Icon::Warning, QString("Bridged (%1)").arg(result.InterpolatedFrames));
        status.description =
            QString("Frames that could not be read, and were bridged: %1.").arg(result.InterpolatedFrames);
        return status;
    }
    RipStatus status = describeVerification(result);
    // Adds to what describeVerification has returned, which is why the descriptions begin with a
    // space. A secure track with a confidence of -2 gets the marks "CV (2)" and "Secure".
    const auto add = [&](const RipStatus::Mark &mark, const char *description) {
        status.marks.push_back(mark);
        status.description += description;
    };
    if (result.Secure == SecureStatus::Secure)
        add({Icon::Secure, "Secure"}, " Secure: every reading agreed.");
    else if (result.Secure == SecureStatus::SecureAfterReReading)
        add({Icon::Warning, "Secure"}, " Secure, after some frames were read again.");
    else if (result.Secure == SecureStatus::Insecure)
        add({Icon::Insecure, "Insecure", Tone::Bad},
            " Insecure: some frames could not be read reliably, or only from the drive's cache.");
    else if (result.Confidence == RipResult::NotInDatabase)
        status.description += " The drive reported no error, but read it only once.";
    return status;
}

// The progress is a single number that packs the percentage together with other values and flags.
// Which of them count depends on the status.
RipStatus::Bar describeProgress(const TrackInfo &track)
{
    using namespace RipProgress;
    // Encoding has a progress of its own. All other states, even playing, use ripDone.
    const int32_t done = track.status == TrackStatus::Encoding ? track.encodeDone : track.ripDone;
    // The shift binds more tightly than the &, so the mask applies to the shifted value.
    const int percent = done & PercentMask, openFrames = done >> OpenFramesShift & OpenFramesMask;
    const auto withPercent = [&](const QString &text) {
        // The percentage is padded to two characters, so that 5 and 50 make texts of the same
        // length.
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
        // The mask keeps eight bits of the shifted value, so that higher bits don't get into the
        // number of the pass.
        RipStatus::Bar bar = withPercent(QString("Ultra Secure (%1)").arg(done >> UltraPassShift & 0xFF));
        bar.border = borderIf(UltraFoundBadFrames, Tone::Link);
        return bar;
    }
    case TrackStatus::ReReading:
        // The text counts the open frames instead of showing a percentage. The percentage goes
        // into the third field, while the one that the other states fill stays 0.
        return {QString(openFrames == 1 ? "Re-Rip [%1 frame]" : "Re-Rip [%1 frames]").arg(openFrames), 0,
                percent, borderIf(GaveUp, Tone::Bad)};
    case TrackStatus::Encoding:
        return withPercent(track.encodingOnCPU > 0 ? QString("CPU%1 Encoding").arg(track.encodingOnCPU)
                                                   : "Encoding");
    case TrackStatus::Playing:   // see StartCDPreview
        // The division by 256 drops the lowest eight bits, which leaves the time. If that is
        // 65,000, the formatter gets 65. The cast keeps a set top bit from making the time
        // negative.
        return {"Playing " + CDTimeFormatter::format(static_cast<uint32_t>(done) / 256 / 1000), percent};
    default:
        return withPercent("Ripping");
    }
}

// A group of tracks in the row of totals. The words are those of the tracks' own cells.
struct ResultGroup {
    Icon icon;
    const char *word;
    bool (*contains)(const RipResult &);
    // Appears only in the description, where it distinguishes the two groups called "Secure".
    // Among the marks, the icon does that.
    const char *remark = "";
};

// Even a secure track may differ from the rips of others.
constexpr bool HasErrors(const RipResult &result)
{
    // Keeps such tracks out of both secure groups, so that a secure one with a confidence of -2
    // gets as far as "Inaccurate".
    return result.InterpolatedFrames > 0 || result.Confidence < 0;
}

// A track belongs to the first group that contains it.
constexpr ResultGroup ResultGroups[] = {
    {Icon::Accurate, "Accurate", [](const RipResult &result) { return result.IsAccurate(); }},
    {Icon::OtherPressing, "Other Pressing", [](const RipResult &result) { return result.IsVerified(); }},
    {Icon::Secure, "Secure",
     [](const RipResult &result) { return result.Secure == SecureStatus::Secure && !HasErrors(result); }},
    {Icon::Warning, "Secure",
     [](const RipResult &result) {
         return result.Secure == SecureStatus::SecureAfterReReading && !HasErrors(result);
     },
     " (Warning)"},
    {Icon::Warning, "Bridged", [](const RipResult &result) { return result.InterpolatedFrames > 0; }},
    {Icon::Insecure, "Insecure",
     [](const RipResult &result) { return result.Secure == SecureStatus::Insecure; }},
    {Icon::Error, "Inaccurate", [](const RipResult &result) { return result.Confidence < 0; }},
};

RipStatus describeTotals(const std::vector<RipResult> &completed, ptrdiff_t failed, ptrdiff_t skipped,
                         ptrdiff_t cancelled)
{
    RipStatus status;
    QStringList descriptions;
    std::vector<RipResult> rest = completed;
    for (const ResultGroup &group : ResultGroups) {
        // Counts the tracks of the group and removes them, so that later groups can't count them
        // again. Tracks that fit no group remain in the rest and don't appear in the totals.
        const auto count = static_cast<ptrdiff_t>(std::erase_if(rest, group.contains));
        if (count == 0)
            continue;
        const QString text = QString("%1 %2").arg(count).arg(group.word);
        // The word is only shown if one group has all tracks, as in "12 Accurate". With 10
        // accurate and 2 insecure tracks, the marks are just "10" and "2", and the description is
        // "10 Accurate, 2 Insecure".
        const bool isAll = failed + skipped + cancelled == 0 && count == std::ssize(completed);
        status.marks.push_back({group.icon, isAll ? text : QString::number(count), Tone::Normal, !isAll});
        descriptions << text + group.remark;
    }
    const auto addMissing = [&](ptrdiff_t count, const char *text) {
        if (count == 0)
            return;
        // Has to be added before the mark, which takes its text from the last description.
        descriptions << QString(text).arg(count);
        status.marks.push_back({Icon::Error, descriptions.last(), Tone::Bad});
    };
    addMissing(failed, failed == 1 ? "%1 Error" : "%1 Errors");
    addMissing(skipped, "%1 Skipped");
    addMissing(cancelled, "%1 Cancelled");
    status.description = descriptions.join(", ");
    return status;
}

}   // namespace

// An audio track that is idle or being read needs a record, since it is used here without a test.
RipStatus describeTrackStatus(const TrackInfo &track)
{
    if (!track.isAudio)
        return singleMark(Icon::None, "Data", Tone::Secondary);
    switch (track.status) {
    case TrackStatus::Idle:
        if (track.record->theTrack.WasLeftOut())
            return singleMark(Icon::Error, toQ(track.tags.GetValue(L"_RipError")), Tone::Bad);
        // An earlier rip has left its checksum, even if there was nothing to compare it with.
        if (track.result == RipResult() && track.tags.GetValue(L"_CRC").IsEmpty())
            return {};
        // An idle track that gets here has the result or at least the checksum of an earlier rip,
        // and is shown like one that has just been completed.
        [[fallthrough]];
    case TrackStatus::Complete:
        // Also applies to an idle track that has a checksum but a default result.
        if (track.result == RipResult()) {
            RipStatus status = singleMark(Icon::Secure, "Complete");
            status.description = "Complete: the drive reported no error, but nothing was compared.";
            return status;
        }
        return describeResult(track.result);
    case TrackStatus::Queued:
        return singleMark(Icon::Queued, "Queued", Tone::Secondary);
    case TrackStatus::Cancelling:
        return singleMark(Icon::None, "Cancelling");
    case TrackStatus::Error:
        return singleMark(Icon::Error, "Error", Tone::Bad);
    default: {
        // The drive may try for long to read a scratch before the rip can go on.
        if (IsBeingRead(track.status) && track.record->theTrack.ThisTrackUserCancelled)
            return singleMark(Icon::None, "Skipping");
        const RipStatus::Bar bar = describeProgress(track);
        return {.bar = bar, .description = bar.text};
    }
    }
}

RipStatus describeDiscStatus(const std::vector<TrackInfo> &tracks, CVStatus inDatabase)
{
    std::vector<RipResult> completed;
    for (const TrackInfo &track : tracks)
        if (track.status == TrackStatus::Complete ||
            (track.status == TrackStatus::Idle && track.result != RipResult()))   // of an earlier rip
            completed.push_back(track.result);
    // Leaves out the results of an earlier rip, although they are in completed.
    const auto ripped = std::ranges::count(tracks, TrackStatus::Complete, &TrackInfo::status);
    if (std::ranges::any_of(tracks, IsBeingRead, &TrackInfo::status))
        return singleMark(Icon::None,
                          QString(ripped == 1 ? "Ripped %1 Track" : "Ripped %1 Tracks").arg(ripped));
    // The totals are reached only if the status is neither of these two, such as Unknown.
    if (inDatabase == CVStatus::InDatabase)
        return singleMark(Icon::Accurate, "CD in Corrivex");
    if (inDatabase == CVStatus::NotInDatabase)
        return singleMark(Icon::Unknown, "Not in Corrivex");
    // Tracks that were left out are recognised by the reason in their tag, not by their status.
    const auto countLeftOut = [&](const wchar_t *reason) {
        return std::ranges::count_if(
            tracks, [&](const TrackInfo &track) { return track.tags.GetValue(L"_RipError") == reason; });
    };
    return describeTotals(completed, std::ranges::count(tracks, TrackStatus::Error, &TrackInfo::status),
                          countLeftOut(STCDTrack::Skipped), countLeftOut(STCDTrack::Cancelled));
}
