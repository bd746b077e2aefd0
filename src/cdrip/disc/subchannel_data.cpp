#include "cdrip/disc/subchannel_data.h"

#include "cdrip/disc/subchannel.h"
#include "cdrip/drive/tables.h"

namespace
{

constexpr double TimeLimitSeconds = 30;

struct TrackScan {
    int32_t GapStart = 0;           // index 0 of the next track, or the end of this one if there is no gap
    std::vector<CDIndex> Indexes;   // from 1
    bool Preemphasis = false;
};

struct TrackEnd {
    int32_t GapStart;    // as in TrackScan
    int32_t LastFrame;   // the last frame before the gap whose position can be read
    SubchannelPosition LastPosition;
};

std::optional<TrackEnd> FindTrackEnd(SubchannelScanner &scanner, int number, FrameRange range)
{
    const auto readLastBefore = [&](int32_t end) { return scanner.ReadLast({range.Start, end}); };
    int32_t gapStart = range.End;
    auto last = readLastBefore(range.End);
    // On some discs, a track starts a few frames earlier in the subchannel than in the table of contents.
    const auto isNextTrack = [=](const SubchannelPosition &at) { return at.Track > number && at.Index > 0; };
    if (last && isNextTrack(last->second)) {
        const auto next = scanner.FindBoundary(range.Start, last->first, isNextTrack);
        last = next ? readLastBefore(*next) : std::nullopt;
    }
    if (last && last->second.Track == number + 1 && last->second.Index == 0) {
        const auto gap = scanner.FindBoundary(
            range.Start, last->first, [=](const SubchannelPosition &at) { return at.Track > number; });
        if (!gap)
            return std::nullopt;
        gapStart = *gap;
        last = readLastBefore(gapStart);
    }
    if (!last || last->second.Track != number)
        return std::nullopt;
    return TrackEnd{gapStart, last->first, last->second};
}

std::optional<TrackScan> ScanTrack(SubchannelScanner &scanner, int number, FrameRange range)
{
    const std::optional<TrackEnd> end = FindTrackEnd(scanner, number, range);
    if (!end)
        return std::nullopt;
    TrackScan scan{end->GapStart, {{1, range.Start}}, end->LastPosition.Preemphasis};
    for (int index = 2; index <= std::min(end->LastPosition.Index, 99); ++index) {
        const auto start =
            scanner.FindBoundary(static_cast<int32_t>(scan.Indexes.back().Frame), end->LastFrame,
                                 [=](const SubchannelPosition &at) { return at.Index >= index; });
        if (!start)
            break;
        scan.Indexes.push_back({index, *start});
    }
    return scan;
}

XStr MakeIndexText(FrameRange range, const std::vector<CDIndex> &indexes, int32_t origin)
{
    XStr text = XStr::Printf(L"%d:%d", range.Start, range.End);
    for (const CDIndex &index : indexes)
        text += XStr::Printf(L":I%d,%d", index.Number, index.Frame - origin);
    return text;
}

}   // namespace

std::map<int32_t, TrackSubchannelData> ReadSubchannelData(clCDDA &drive, const STMetaCDTOCs &tocs)
{
    const TOC &toc = tocs.CDTocRawLBA;
    const std::vector<FrameRange> ranges = AudioTrackRanges(tocs);
    // Positions are relative to the start of a disc image, which does not include a leading data track.
    const int32_t origin = toc.Tracks[0].IsData() ? ranges.front().Start : 0;
    SubchannelScanner scanner(drive, {origin, ranges.back().End}, TimeLimitSeconds);
    std::map<int32_t, TrackSubchannelData> tracks;
    constexpr int32_t noGap = INT32_MAX;
    int32_t indexZero = origin;   // where the gap before the current track begins
    auto range = ranges.begin();
    for (const TOCTRACK &entry : TracksOf(toc)) {
        if (entry.IsData())
            continue;
        TrackSubchannelData &track = tracks[entry.TrackNumber];
        std::optional<TrackScan> scan = ScanTrack(scanner, entry.TrackNumber, *range);
        if (scan) {
            if (indexZero < range->Start)
                scan->Indexes.insert(scan->Indexes.begin(), {0, indexZero});
            track.Preemphasis = scan->Preemphasis;
            track.Gap = XStr::Printf(L"%d:%d:%d", range->Start, scan->GapStart, range->End);
            track.Indexes = MakeIndexText(*range, scan->Indexes, origin);
        } else if (range == ranges.begin() && origin < range->Start) {
            // The first gap is known from the table of contents, and other positions depend on it.
            track.Indexes = MakeIndexText(*range, {{0, origin}, {1, range->Start}}, origin);
        }
        if (scanner.HasTimeLeft())
            track.ISRC = drive.ReadISRC(entry.TrackNumber);
        const bool gapFollows = scan && scan->GapStart < range->End;
        indexZero = gapFollows ? scan->GapStart : noGap;
        ++range;
    }
    return tracks;
}
