/*
 * Writes the text of a CUE sheet: first the lines for the whole image, then a block with title,
 * performer and indexes for each track. Positions are counted in frames, 75 per second, from the
 * start of the image. CuePregapFrames is needed earlier, when the samples of track 1 are stored,
 * so that the audio has room for the gap.
 */
#include "tasks/cue/cue_sheet.h"

#include "core/files/paths.h"
#include "tags/cd_toc.h"

#include <algorithm>

namespace
{

XStr MakeLine(const wchar_t *keyword, XStr value, const XStr &suffix = {})
{
    // A double quote would end the quoted value early, and a line break would split the line. A
    // break of "\r\n" becomes a single "; ".
    value.Replace(L"\"", L"'");
    value.Replace(L"\r", L"; ");
    value.Replace(L"\n", L"");
    return XStr::Printf(L"%s \"%s\"%s\r\n", keyword, value, suffix);
}

XStr MakeIndexLine(int64_t number, int64_t frame)
{
    // Frame 10000 is 133 seconds and 25 frames, so it becomes 02:13:25. There is no field for
    // hours: the minutes just go on, with three digits from 100.
    const int64_t seconds = frame / CueFramesPerSecond;
    return XStr::Printf(L"    INDEX %02lld %02lld:%02lld:%02lld\r\n", number, seconds / 60, seconds % 60,
                        frame % CueFramesPerSecond);
}

XStr FirstNonEmptyField(const NTag &tags, std::initializer_list<const wchar_t *> names,
                        const XStr &defaultValue)
{
    // The order of the names is their priority. An empty field counts as missing.
    for (const wchar_t *name : names)
        if (XStr value = tags.GetValue(name); !value.IsEmpty())
            return value;
    return defaultValue;
}

// The gap before a track (index 0) is at the end of the previous track, so the image contains it only
// together with that track.
XStr MakeTrack(const CueTrack &track, bool hasGap)
{
    const XStr digits = XStr::Printf(L"%02d", track.Number);
    XStr text = L"  TRACK " + digits + L" AUDIO\r\n";
    text += MakeLine(L"    TITLE", FirstNonEmptyField(track.Tags, {L"title"}, L"Track" + digits));
    text += MakeLine(L"    PERFORMER", FirstNonEmptyField(track.Tags, {L"artist"}, L"Unknown Artist"));
    const std::vector<CDIndex> indexes = ParseCDIndexes(track.Tags.GetValue(L"_cdindex"));
    const auto start = std::ranges::find(indexes, 1, &CDIndex::Number);
    // Without an index 1 in the tags, the other indexes have nothing to be measured from, so only
    // the start of the track is written.
    if (start == indexes.end())
        return text + MakeIndexLine(1, track.Frame);
    // Only the distances from index 1 matter, since track.Frame is its place in the image. With
    // indexes 0, 1 and 2 at 0, 150 and 900 and a track at frame 10000, the lines get 9850, 10000
    // and 10750. The limit of 0 applies if a gap is longer than the audio before index 1.
    for (const CDIndex &index : indexes)
        if (index.Number > 0 || hasGap)
            text +=
                MakeIndexLine(index.Number, std::max<int64_t>(track.Frame + index.Frame - start->Frame, 0));
    return text;
}

}   // namespace

int64_t CuePregapFrames(int64_t track, const NTag &tags)
{
    const std::vector<CDIndex> indexes = ParseCDIndexes(tags.GetValue(L"_cdindex"));
    // The gap is the distance from index 0 to the index after it, such as 150 frames for 0 and
    // 150. Later tracks get 0, because their gaps are at the end of the track before.
    const bool hasGap = track == 1 && indexes.size() >= 2 && indexes[0].Number == 0;
    return hasGap ? std::max<int64_t>(indexes[1].Frame - indexes[0].Frame, 0) : 0;
}

XStr MakeCueSheet(const XStr &audioFile, const NTag &album, const std::vector<CueTrack> &tracks)
{
    // The file type is the extension without its dot in capitals, such as FLAC, but CUE sheets
    // call WAV files WAVE.
    XStr format = GetFileExtension(audioFile).Mid(2).Upper();
    if (format == L"WAV")
        format = L"WAVE";
    XStr sheet = MakeLine(L"REM COMMENT", L"Vellumsong");
    sheet +=
        MakeLine(L"PERFORMER", FirstNonEmptyField(album, {L"Album artist", L"Artist"}, L"Unknown Artist"));
    sheet += MakeLine(L"TITLE", album.GetValue(L"Album"));
    sheet += MakeLine(L"FILE", GetFileName(audioFile), L" " + format);

    int previous = 0;
    for (const CueTrack &track : tracks) {
        sheet += MakeTrack(track, track.HasGap || track.Number == previous + 1);
        previous = track.Number;
    }
    return sheet;
}
