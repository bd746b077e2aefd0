/*
 * Hands tracks over from the workers, which each encode one, to the effect that creates the images
 * at the end of the batch. Save appends a record with the path of the samples and the tags, and
 * loading turns the records back into tracks. DiscOf gives the key by which tracks are sorted and
 * then grouped into images.
 */
#include "tasks/cue/collected_track.h"

#include "core/files/files.h"
#include "engine/batch_files.h"

#include <algorithm>
#include <cstring>

namespace
{

constexpr wchar_t TrackRecords[] = L"CueTracks.tmp";
constexpr wchar_t NumberElement[] = L"_cuenumber";
constexpr wchar_t GapElement[] = L"_cuegap";
constexpr wchar_t SourceElement[] = L"_cuesource";
constexpr wchar_t FormatElement[] = L"_cueformat";

CollectedTrack MakeTrack(const XStr &samples, NTag tags)
{
    CollectedTrack track;
    track.Number = tags.TakeValue(NumberElement).ToInt64();
    track.GapFrames = tags.TakeValue(GapElement).ToInt64();
    track.Source = tags.TakeValue(SourceElement);
    if (const STInternalTag *const format = tags.Find(FormatElement))
        track.Format.SetSized(format->Data.data(), format->Data.size());
    // Find returns a pointer into the tags, so the format has to be read before its field is
    // removed.
    tags.RemoveByName(FormatElement);
    track.Tags = std::move(tags);
    track.Samples = samples;
    return track;
}

}   // namespace

bool CollectedTrack::Save(uint32_t batchId) const
{
    // The other fields travel as extra tags in a copy, under the names by which MakeTrack finds
    // them again.
    NTag tags = Tags;
    tags.Add(NumberElement, XStr::FromInt64(Number));
    tags.Add(GapElement, XStr::FromInt64(GapFrames));
    tags.Add(SourceElement, Source);
    tags.AddData(FormatElement, Format.ToBytes());
    return BatchRecords(batchId, TrackRecords).Append(Samples, std::move(tags));
}

bool LoadCollectedTracks(uint32_t batchId, const STNStdReport &report, std::vector<CollectedTrack> &tracks)
{
    BatchRecords records(batchId, TrackRecords);
    const bool hasAllTracks = records.Load(report);
    for (const auto &[samples, tags] : records.All())
        tracks.push_back(MakeTrack(samples, tags));
    // SplitIntoDiscs takes a run of equal keys as one disc, so the disc must come first. The
    // source decides between equal numbers, whatever order the workers saved them in.
    std::ranges::sort(tracks, [](const CollectedTrack &a, const CollectedTrack &b) {
        return std::tuple(DiscOf(a), a.Number, a.Source) < std::tuple(DiscOf(b), b.Number, b.Source);
    });
    return hasAllTracks;
}

void DeleteCollectedSamples(uint32_t batchId)
{
    std::vector<CollectedTrack> tracks;
    (void)LoadCollectedTracks(batchId, {}, tracks);
    for (const CollectedTrack &track : tracks)
        (void)DeleteFile(track.Samples);   // only a temporary file is left
}

XMem DiscOf(const CollectedTrack &track)
{
    if (const STInternalTag *const contents = track.Tags.Find(L"_cdtoc"))
        return contents->Data;
    // Without a table of contents, the same album in two folders counts as two discs.
    const XStr disc =
        GetParentFolder(track.Source) + track.Tags.GetValue(L"album") + L"/" + track.Tags.DiscNumber();
    const std::string bytes = PathToOS(disc);
    return XMem(bytes.begin(), bytes.end());
}
