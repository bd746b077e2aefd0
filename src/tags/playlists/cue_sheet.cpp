/*
 * Writes a CUE sheet for an audio file that holds several tracks, and reads the files, titles,
 * performers and start times back from one. MakeCueSheet writes the album's lines and then calls
 * MakeTrack for each track, while MakeValue keeps every quoted value on one line. ReadCueSheet
 * goes through the lines in order and gives each track detail to the last TRACK line before it.
 */
#include "tags/playlists/cue_sheet.h"

#include "core/files/file.h"
#include "core/files/files.h"
#include "tags/cd_toc.h"
#include "tags/common_names.h"
#include "tags/playlists/playlist.h"

#include <algorithm>

namespace
{

// The format has no escape for quotes, so they become apostrophes. A Windows line break turns into
// a single "; " because its second character is removed.
XStr MakeValue(XStr text)
{
    text.Replace(L"\"", L"'");
    text.Replace(L"\r", L"; ");
    text.Replace(L"\n", L"");
    return text;
}

XStr MakeLine(const wchar_t *keyword, const XStr &value, const XStr &suffix = {})
{
    return XStr::Printf(L"%s \"%s\"%s\r\n", keyword, MakeValue(value), suffix);
}

// Frame 18449 is 245 seconds and 74 frames, written as 04:05:74. Minutes run on past 59, as there
// is no field for hours.
XStr MakeIndexLine(int64_t number, int64_t frame)
{
    const int64_t seconds = frame / CueFramesPerSecond;
    return XStr::Printf(L"    INDEX %02lld %02lld:%02lld:%02lld\r\n", number, seconds / 60, seconds % 60,
                        frame % CueFramesPerSecond);
}

XStr FirstNonEmptyField(const NTag &tags, std::initializer_list<const wchar_t *> names,
                        const XStr &defaultValue)
{
    for (const wchar_t *name : names)
        if (XStr value = tags.GetValue(name); !value.IsEmpty())
            return value;
    return defaultValue;
}

// Audio before the first track becomes its gap (index 0).
XStr MakeTrack(const CueTrack &track, bool isFirst)
{
    XStr text = XStr::Printf(L"  TRACK %02d AUDIO\r\n", track.Number);
    text += MakeLine(L"    TITLE", CueTitle(track.Tags, track.Number));
    text += MakeLine(L"    PERFORMER", CuePerformer(track.Tags));
    if (track.Tags.Contains(CuePreemphasisField))
        text += L"    FLAGS PRE\r\n";
    if (isFirst && track.Frame > 0)
        text += MakeIndexLine(0, 0);
    const std::vector<CDIndex> indexes = ParseCDIndexes(track.Tags.GetValue(L"_cdindex"));
    // The stored indexes have their own origin, so they are shifted to put index 1 at track.Frame.
    // With index 0 at 1000, index 1 at 1150 and the track at 5000, index 0 is written as 4850.
    // Without an index 1 there is nothing to align, and only the track's start is written.
    const auto start = std::ranges::find(indexes, 1, &CDIndex::Number);
    if (start == indexes.end())
        return text + MakeIndexLine(1, track.Frame);
    // Index 0 lies in the audio before the track, so it is written only if that audio holds the
    // gap.
    for (const CDIndex &index : indexes)
        if (index.Number > 0 || track.HasGap)
            text +=
                MakeIndexLine(index.Number, std::max<int64_t>(track.Frame + index.Frame - start->Frame, 0));
    return text;
}

// Returns the value of a line such as: TITLE "Song"
XStr ReadValue(const XStr &line)
{
    const std::wstring &text = line.Text();
    const size_t first = text.find(L'"'), last = text.rfind(L'"');
    // With one quotation mark both positions are equal, and with none both are npos, so either
    // case gives an empty value. Quotation marks inside the outer pair are kept.
    return first < last ? text.substr(first + 1, last - first - 1) : std::wstring();
}

// Returns the time of a line such as: INDEX 01 04:05:74
int64_t ReadTimeMs(const XStr &line)
{
    // The find counts from 0 but Mid from 1, hence + 2 for the character after the space.
    const XStrList parts(line.Mid(line.Text().rfind(L' ') + 2), L":");
    if (parts.Count() != 3)
        return 0;
    const int64_t seconds = parts[0].ToInt64() * 60 + parts[1].ToInt64();
    // Multiplies first to keep the fraction of a second: 74 frames give 74000 / 75 = 986 ms, so
    // 04:05:74 is 245986.
    return seconds * 1000 + parts[2].ToInt64() * 1000 / CueFramesPerSecond;
}

}   // namespace

XStr CueTitle(const NTag &tags, int64_t track)
{
    return MakeValue(FirstNonEmptyField(tags, {L"title"}, XStr::Printf(L"Track%02lld", track)));
}

XStr CuePerformer(const NTag &tags)
{
    return MakeValue(FirstNonEmptyField(tags, {L"artist"}, L"Unknown Artist"));
}

int64_t CuePregapFrames(int64_t track, const NTag &tags)
{
    const std::vector<CDIndex> indexes = ParseCDIndexes(tags.GetValue(L"_cdindex"));
    const bool hasGap = track == 1 && indexes.size() >= 2 && indexes[0].Number == 0;
    return hasGap ? std::max<int64_t>(indexes[1].Frame - indexes[0].Frame, 0) : 0;
}

XStr MakeCueSheet(const XStr &audioFile, const NTag &album, const std::vector<CueTrack> &tracks)
{
    XStr format = GetFileExtension(audioFile).Mid(2).Upper();
    if (format == L"WAV")
        format = L"WAVE";
    XStr sheet = MakeLine(L"REM COMMENT", L"Vellumsong");
    const XStr artist = FindAlbumArtist(album);
    sheet += MakeLine(L"PERFORMER", artist.IsEmpty() ? XStr(L"Unknown Artist") : artist);
    sheet += MakeLine(L"TITLE", album.GetValue(L"Album"));
    // Only the file's name is written, so the sheet belongs in the same folder. ReadCueSheet looks
    // for it there.
    sheet += MakeLine(L"FILE", GetFileName(audioFile), L" " + format);
    // The first track is recognized by its address, so the loop variable must stay a reference.
    for (const CueTrack &track : tracks)
        sheet += MakeTrack(track, &track == &tracks.front());
    return sheet;
}

CueSheet ReadCueSheet(const XStr &path)
{
    constexpr int64_t maxSize = 1 << 20;
    CueSheet sheet;
    XMem bytes;
    if (GetFileSize(path) > maxSize || !XFile::LoadFile(path, bytes))
        return sheet;
    // The lines come trimmed, so the indentation of track lines doesn't matter to the comparisons
    // below.
    for (const XStr &line : ReadPlaylistLines(bytes, false)) {
        if (line.StartsWith(L"FILE ", true))
            sheet.Files.Add(ResolveEntry(ReadValue(line), GetParentFolder(path)));
        else if (line.StartsWith(L"TRACK ", true))
            sheet.Tracks.emplace_back().Number = line.Mid(7).ToInt64();
        else if (sheet.Tracks.empty())
            continue;
        else if (line.StartsWith(L"TITLE ", true))
            sheet.Tracks.back().Title = ReadValue(line);
        else if (line.StartsWith(L"PERFORMER ", true))
            sheet.Tracks.back().Performer = ReadValue(line);
        else if (line.StartsWith(L"INDEX 01 ", true))
            sheet.Tracks.back().StartMs = ReadTimeMs(line);
    }
    return sheet;
}
