#include "tasks/cue/cue_sheet.h"

#include "core/files/paths.h"
#include "tags/cd_toc.h"

#include <algorithm>
#include <optional>

namespace
{

XStr MakeLine(const wchar_t *keyword, XStr value, const XStr &suffix = {})
{
    value.Replace(L"\"", L"'");
    value.Replace(L"\r", L"; ");
    value.Replace(L"\n", L"");
    return XStr::Printf(L"%s \"%s\"%s\r\n", keyword, value, suffix);
}

XStr MakeIndexLine(int64_t number, int64_t frame)
{
    constexpr int64_t framesPerSecond = 75;
    const int64_t seconds = frame / framesPerSecond;
    return XStr::Printf(L"    INDEX %02lld %02lld:%02lld:%02lld\r\n", number, seconds / 60, seconds % 60,
                        frame % framesPerSecond);
}

XStr FirstOf(const NTag &tags, std::initializer_list<const wchar_t *> names, const XStr &otherwise)
{
    for (const wchar_t *name : names)
        if (XStr value = tags.GetValue(name); !value.IsEmpty())
            return value;
    return otherwise;
}

XStr MakeTrack(int number, int64_t frame, const NTag &tags)
{
    const XStr digits = XStr::Printf(L"%02d", number);
    XStr text = L"  TRACK " + digits + L" AUDIO\r\n";
    text += MakeLine(L"    TITLE", FirstOf(tags, {L"title"}, L"Track" + digits));
    text += MakeLine(L"    PERFORMER", FirstOf(tags, {L"artist"}, L"Unknown Artist"));
    const std::vector<CDIndex> indexes = ParseCDIndexes(tags.GetValue(L"_cdindex"));
    if (indexes.empty())
        text += MakeIndexLine(1, frame);
    for (const CDIndex &index : indexes)
        text += MakeIndexLine(index.Number, index.Frame);
    return text;
}

}   // namespace

XStr MakeCueSheet(const XStr &audioFile, const NTag &album,
                  const std::function<NTag(int track)> &readTrackTags)
{
    XStr format = GetFileExtension(audioFile).Mid(2).Upper();
    if (format == L"WAV")
        format = L"WAVE";
    XStr sheet = MakeLine(L"REM COMMENT", L"Vellumsong");
    sheet += MakeLine(L"PERFORMER", FirstOf(album, {L"Album artist", L"Artist"}, L"Unknown Artist"));
    sheet += MakeLine(L"TITLE", album.GetValue(L"Album"));
    sheet += MakeLine(L"FILE", GetFileName(audioFile), L" " + format);

    const STInternalTag *const contents = album.Find(L"_cdtoc");
    const TOC toc = CopyTOCClamped(TOCFromBytes(contents ? contents->Data : XMem()));
    std::optional<int64_t> start;   // of the first audio track
    for (int i = 0; toc.FirstTrack && i <= toc.LastTrack - toc.FirstTrack; ++i) {
        const TOCTRACK &track = toc.Tracks[i];
        if (track.IsData())
            continue;
        if (!start)
            start = track.GetAddress();
        sheet += MakeTrack(track.TrackNumber, std::max<int64_t>(track.GetAddress() - *start, 0),
                           readTrackTags(track.TrackNumber));
    }
    return sheet;
}
