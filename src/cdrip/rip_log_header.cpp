/*
 * Builds the lines at the top of a log: the title, the drive settings, the encoders and the table
 * of contents. MakeLogHeader calls a helper for each part, and those after the title append to one
 * shared list, so the order of the calls is the order in the log. Nothing is written here;
 * RipLog::Begin joins the lines and adds further text.
 */
#include "cdrip/rip_log_header.h"

#include "cdrip/drive/tables.h"
#include "core/application.h"
#include "core/clock.h"
#include "core/desktop.h"
#include "core/text/options.h"

#include <algorithm>

namespace
{

const wchar_t *YesNo(bool value)
{
    return value ? L"Yes" : L"No";
}

XStr SpeedText(int32_t speed)
{
    return speed ? XStr::FromInt64(speed) : L"Max";
}

XStr MakeTitle()
{
    XStr version = GetAppVersion();
    // The longest prefix has to come first: if R were removed before it, "Release 12" would become
    // "elease 12". The title puts the R back, so "Release 12", "R 12" and "R12" all appear as R12.
    for (const wchar_t *prefix : {L"Release ", L"R ", L"R"})
        version.ReplacePrefix(prefix, L"");
    const std::tm now = LocalTimeNow();
    return XStr::Printf(L"Vellumsong R%s Digital Audio Extraction Log from %s %s\nOS version: %s", version,
                        FormatDate(now), FormatTime(now), GetOSDescription());
}

void AddSettings(XStrList &lines, const RipContext &rip, bool verificationActive)
{
    const RipSettings &settings = rip.Settings;
    lines.Add(XStr::Printf(L"Ripping with drive '%s',  Drive offset: %d,  Overread Lead-in/out: %s",
                           rip.Drive.name(), settings.SampleOffset, YesNo(settings.OverRead)));
    lines.Add(XStr::Printf(L"Corrivex: %s,  Using C2: %s,  Cache: %s,  FUA Cache Invalidate: %s",
                           verificationActive ? L"Active" : L"Off", YesNo(settings.UseC2),
                           settings.DriveCacheKB ? XStr::Printf(L"%d KB", settings.DriveCacheKB) : L"None",
                           YesNo(settings.DriveCacheFUADisable)));
    lines.Add(XStr::Printf(L"Pass 1 Drive Speed: %s,  Pass 2 Drive Speed: %s", SpeedText(settings.RipSpeed),
                           SpeedText(settings.RipSpeedSecurePass2)));
    if (settings.UltraEnabled)
        lines.Add(XStr::Printf(L"Ultra::  Vary Drive Speed: %s,  Min Passes: %d,  Max Passes: %d,  Finish "
                               L"After Clean Passes: %d",
                               YesNo(settings.UltraVarySpeed), settings.UltraMinPasses,
                               settings.UltraMaxPasses, settings.UltraFinishAfterCleanPasses));
    lines.Add(XStr::Printf(L"Bad Sector Re-rip::  Drive Speed: %s,  Maximum Re-reads: %d",
                           SpeedText(settings.RipSpeedSecureBad), settings.MaxReReads));
}

// What only some of the tracks get is named in their sections.
void AddEncoders(XStrList &lines, const RipContext &rip, const std::vector<const STTrackEncoder *> &outputs)
{
    // If just some of the tracks are de-emphasized, that effect is left out here, because the
    // header is about the whole rip, while the effects listed are those of one track per encoder.
    const bool areAllDeemphasized = std::ranges::all_of(rip.Queue, &STCDTrack::IsDeemphasized);
    int number = 0;
    for (const STTrackEncoder *const output : outputs) {
        const XStr label = outputs.size() == 1 ? L"Encoder: " : XStr::Printf(L"Encoder (%d): ", ++number);
        lines.Add(label + output->Encoder + L" " + output->EncoderArgs);
        XStrList effects;
        for (const auto &[name, value] : XListElementValue(output->DSPEffects))
            if (name.StartsWith(L"dspeffect", true) &&
                (areAllDeemphasized || !value.StartsWith(DeemphasisEffect)))
                effects.Add(ShowQuotes(value));
        if (!effects.IsEmpty())
            lines.Add(L"DSP Effects / Actions: " + effects.Join(L"; "));
    }
}

XStr TimeText(const CDTime &time)
{
    return XStr::Printf(L"%d:%02d:%02d", time.Minutes, time.Seconds, time.Frames);
}

XStr PadLeft(const XStr &text, size_t width)
{
    // The subtraction is unsigned, so without the minimum a text of 9 characters in a width of 8
    // would ask for a huge number of spaces. A text that is too long is kept whole and gets no
    // padding.
    return std::wstring(width - std::min(width, text.Text().size()), L' ') + text.Text();
}

void AddTableOfContents(XStrList &lines, const STMetaCDTOCs &tocs)
{
    lines.Append({L"Table of Contents (TOC)", L"Track |   Start  |  Length  | Start LBA | End LBA",
                  L"-------------------------------------------------"});
    for (const TOCTRACK &track : TracksOf(tocs.CDTocCDExtraLBA)) {
        const auto [start, end] = GetTrackRange(track, tocs.SessionEnds);
        // The end is exclusive. For a track from 0 to 15000, last is 14999, and the length shown
        // below is 3:19:74, although the track lasts 3:20:00.
        const int32_t last = end - 1;
        constexpr int32_t maxFrame = 1000000;   // no disc is that long, so a higher number is damaged
        // Besides ranges that are empty or reversed, this leaves out a track of a single frame:
        // start 100 and end 101 give last 100.
        if (start >= last || last >= maxFrame)
            continue;
        // In this log, a length is the time from the first frame to the last, which is one frame less than
        // the duration. Programs that read the log may rely on that.
        lines.Add(XStr::Printf(
            L"%5d | %s | %s | %9d | %7d", track.TrackNumber,
            PadLeft(track.IsData() ? L"Data" : TimeText(LBAToMSF(start, true)), 8),
            PadLeft(track.IsData() ? L"Track" : TimeText(LBAToMSF(last - start, false)), 8), start, last));
    }
}

}   // namespace

XStrList MakeLogHeader(const RipContext &rip, bool verificationActive,
                       const std::vector<const STTrackEncoder *> &outputs)
{
    XStrList lines;
    // The title has to stay the first line, as RipLog recognises an earlier log by its beginning
    // and appends only to such a file.
    lines.Add(MakeTitle());
    lines.Append({L"", L"Drive & Settings", L"----------------", L""});
    AddSettings(lines, rip, verificationActive);
    lines.Add({});
    AddEncoders(lines, rip, outputs);
    lines.Add({});
    AddTableOfContents(lines, rip.TOCs);
    lines.Add({});
    return lines;
}
