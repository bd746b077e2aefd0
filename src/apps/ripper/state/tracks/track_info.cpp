/*
 * Copies the state of one CD track out of the disc model and turns it into values for table
 * columns. Construction reads progress and tags, and either read can be repeated on its own.
 * Columns with a number go through numericValue(), which text() also uses; tag and index columns
 * take their text from the copied tags. Lengths and positions are still fetched through the record
 * pointer on each call.
 */
#include "apps/ripper/state/tracks/track_info.h"

#include "apps/ripper/state/metadata/editing_form.h"
#include "core/text/number_format.h"

// Keeps a pointer to the track without owning it, so the track must outlive this copy. The
// estimated size and the file name stay at their defaults here.
TrackInfo::TrackInfo(const CDDATrack &track)
    : record(&track), number(track.number()), isAudio(track.isAudio()), checked(track.checked)
{
    readProgress();
    readTags();
}

void TrackInfo::readProgress()
{
    status = record->theTrack.Status;
    ripDone = record->theTrack.PCRipDone;
    encodeDone = record->theTrack.PCEncodeDone;
    encodingOnCPU = record->theTrack.EncodingOnCPU;
}

void TrackInfo::readTags()
{
    // Without this, a second call would append the elements again.
    tags.Tags.clear();
    record->theTrack.MetaData.Read([this](const NTag &all) {
        for (const STInternalTag &element : all.Tags)
            if (element.Data.empty())
                tags.Tags.push_back(element);
    });
    // The result is parsed from the copied tags, so this has to follow the read.
    result = ParseRipResultText(tags.GetValue(L"CorrivexResult"));
}

// Lower ranks sort first: errors, queued tracks, tracks being read, then the rest.
static int sortRank(TrackStatus status)
{
    return status == TrackStatus::Error    ? -3
           : status == TrackStatus::Queued ? -2
           : IsBeingRead(status)           ? -1
                                           : 0;
}

std::optional<int64_t> TrackInfo::numericValue(TrackColumn column) const
{
    using enum TrackColumn;
    switch (column) {
    case Check:
        return number;
    case Length:
    case Frames:
        return record->frames();
    case RipState:
        return sortRank(status);
    case Rating:
        return rating();
    case EstimatedSize:
        return estimatedSize;
    case RawSize:
        return record->rawSize();
    case StartLBA:
    case StartMSF:
        return record->startLBA();
    case EndLBA:
    case EndMSF:
        return record->endLBA();
    default:
        return {};
    }
}

static XStr timeText(int64_t frames, bool withLeadIn = false)
{
    const CDTime time = LBAToMSF(static_cast<int32_t>(frames), withLeadIn);
    return XStr::Printf(L"%d/%02d/%02d", time.Minutes, time.Seconds, time.Frames);
}

// The gap is the part before index 1. The positions of further indexes are relative to index 1.
static XStr indexText(const XStr &element, TrackColumn column)
{
    const std::vector<CDIndex> indexes = ParseCDIndexes(element);
    const auto first = std::ranges::find(indexes, 1, &CDIndex::Number);
    if (first == indexes.end())
        return {};
    // With index 0 at frame 1000 and index 1 at frame 1150 the gap is 150 frames. If the list
    // starts with index 1, it is 0.
    if (column == TrackColumn::Gap)
        return timeText(first->Frame - indexes.front().Frame);
    XStrList positions;
    for (auto index = first; index != indexes.end(); ++index)
        positions.Add(XStr::Printf(L"%d: %s", index->Number, timeText(index->Frame - first->Frame)));
    return positions.Join(L", ");
}

XStr TrackInfo::text(TrackColumn column) const
{
    using enum TrackColumn;
    if (column == Gap || column == Indexes)
        return indexText(tags.GetValue(L"_cdindex"), column);
    if (const wchar_t *const field = CDRipperColumns::describe(column).tag)
        return toEditingForm(field, tags.GetValue(field));
    if (column == FileName)
        return fileName;
    // Tag, index and file name columns have returned by now. A column without a number would show
    // as 0.
    const int64_t value = numericValue(column).value_or(0);
    if (column == Length)
        return FormatDuration(FramesToMS(value), 1);
    if (column == EstimatedSize || column == RawSize)
        return FormatFileSize(value, false, 0);
    if (column == StartMSF || column == EndMSF)
        return timeText(value, true);
    return XStr::FromInt64(value);
}
