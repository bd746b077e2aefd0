/*
 * Turns a drive's answers to READ TOC into tables that say where the audio of a track ends. A
 * table that passes IsPlausible is copied, and in the copy the first trailing data track is moved
 * down to the end of the audio, because a track's end is read from the entry after it.
 * GetTrackRange then cuts a track at a session end that falls inside it, which handles several
 * audio sessions.
 */
#include "cdrip/drive/tables.h"

#include <algorithm>

namespace
{

// Adding the lead-in back gives 255:00:00 at most, the largest number of whole minutes that fits
// in a byte.
constexpr uint32_t MaxAddress = 255 * 60 * CDFramesPerSecond - CDLeadInFrames;

bool IsPlausible(const TOC &toc)
{
    if (toc.FirstTrack == 0 || toc.LastTrack > 99 || CountAudioTracks(toc) == 0)
        return false;
    const size_t count = TracksOf(toc).size();
    // Tracks[count] is the lead-out, so the last track is checked against it as well.
    for (size_t i = 0; i < count; ++i)
        if (toc.Tracks[i].TrackNumber != toc.FirstTrack + i ||
            toc.Tracks[i].GetAddress() >= toc.Tracks[i + 1].GetAddress())
            return false;
    return toc.Tracks[count].GetAddress() <= MaxAddress;
}

// Returns the first data track after the last audio track, or null.
TOCTRACK *FindTrailingData(TOC &toc)
{
    TOCTRACK *const leadOut = toc.Tracks + TracksOf(toc).size();
    TOCTRACK *track = leadOut;
    // IsPlausible has made sure of an audio track, which stops this loop. With audio in tracks 1
    // to 10 and data in 11 and 12, it ends at 11.
    while (track[-1].IsData())
        --track;
    return track == leadOut ? nullptr : track;
}

// MMC READ TOC, format 2. The point of an entry is a track number, or 0xA2 for the session's lead-out.
const uint8_t *FindEntry(std::span<const uint8_t> fullTOC, uint8_t point, std::optional<uint8_t> session = {})
{
    constexpr size_t headerSize = 4, entrySize = 11;
    for (size_t at = headerSize; at + entrySize <= fullTOC.size(); at += entrySize) {
        const uint8_t *const entry = &fullTOC[at];
        if (entry[1] >> 4 == 1 && entry[3] == point && session.value_or(entry[0]) == entry[0])
            return entry;
    }
    return nullptr;
}

int32_t AddressOf(const uint8_t *leadOut)
{
    return MSFToLBA({leadOut[8], leadOut[9], leadOut[10]}, true);
}

std::vector<int32_t> FindSessionEnds(const TOC &toc, std::span<const uint8_t> fullTOC)
{
    std::vector<int32_t> ends;
    const uint8_t *previous = nullptr;
    for (const TOCTRACK &track : TracksOf(toc)) {
        const uint8_t *const entry = FindEntry(fullTOC, track.TrackNumber);
        // With tracks 1 to 5 in session 1 and track 6 in session 2, this adds the lead-out of
        // session 1. The last session needs no entry, as the table's own lead-out ends it.
        if (previous && entry && previous[0] != entry[0])
            if (const uint8_t *const leadOut = FindEntry(fullTOC, 0xA2, previous[0]))
                ends.push_back(AddressOf(leadOut));
        previous = entry;
    }
    return ends;
}

int32_t FindAudioEnd(const TOCTRACK &lastAudio, const TOCTRACK &data, std::span<const uint8_t> fullTOC)
{
    const auto audioStart = static_cast<int32_t>(lastAudio.GetAddress());
    const auto dataStart = static_cast<int32_t>(data.GetAddress());
    const uint8_t *const audioEntry = FindEntry(fullTOC, lastAudio.TrackNumber);
    const uint8_t *const dataEntry = FindEntry(fullTOC, data.TrackNumber);
    std::vector<int32_t> candidates;   // the most reliable first
    if (audioEntry && dataEntry && audioEntry[0] == dataEntry[0])
        candidates.push_back(dataStart - CDLeadInFrames);
    else if (const uint8_t *leadOut = audioEntry ? FindEntry(fullTOC, 0xA2, audioEntry[0]) : nullptr)
        candidates.push_back(AddressOf(leadOut));
    candidates.insert(candidates.end(), {dataStart - SessionGapFrames, dataStart - CDLeadInFrames});
    // The end must lie between the two starts. If the audio track starts at 200000 and the data at
    // 210000, a session gap of 11400 frames would give 198600, so the next candidate is tried.
    for (const int32_t end : candidates)
        if (end > audioStart && end < dataStart)
            return end;
    return dataStart;
}

// Converts the frame addresses of a table to times.
TOC WithTimes(TOC toc)
{
    // The extra element is the lead-out.
    for (TOCTRACK &track : std::span(toc.Tracks, TracksOf(toc).size() + 1))
        track.SetTime(LBAToMSF(static_cast<int32_t>(track.GetAddress()), true));
    return toc;
}

}   // namespace

STMetaCDTOCs MakeTablesOfContents(const TOC &toc, std::span<const uint8_t> fullTOC)
{
    if (!IsPlausible(toc))
        return {};
    TOC extra = toc;
    if (TOCTRACK *const data = FindTrailingData(extra))
        data->SetAddress(FindAudioEnd(data[-1], *data, fullTOC));
    return {true, toc, WithTimes(toc), extra, WithTimes(extra), FindSessionEnds(toc, fullTOC)};
}

STMetaCDTOCs ReadTablesOfContents(clCDDA &drive)
{
    std::optional<TOC> toc = drive.ReadTOC();
    if (!toc || !IsPlausible(*toc))
        return {};
    // With a single track there is no session change between tracks to look for, so format 2 is
    // not requested.
    return MakeTablesOfContents(*toc, TracksOf(*toc).size() > 1 ? drive.ReadFullTOC() : XMem());
}

FrameRange GetTrackRange(const TOCTRACK &track, const std::vector<int32_t> &sessionEnds)
{
    FrameRange range{static_cast<int32_t>(track.GetAddress()),
                     static_cast<int32_t>((&track)[1].GetAddress())};
    // range.End shrinks along the way, so the earliest end inside the track wins, whatever the
    // order.
    for (const int32_t end : sessionEnds)
        if (end > range.Start && end < range.End)
            range.End = end;
    return range;
}

std::vector<FrameRange> AudioTrackRanges(const TOC &toc, const std::vector<int32_t> &sessionEnds)
{
    std::vector<FrameRange> ranges;
    for (const TOCTRACK &track : TracksOf(toc))
        if (!track.IsData())
            ranges.push_back(GetTrackRange(track, sessionEnds));
    return ranges;
}

std::vector<FrameRange> AudioTrackRanges(const STMetaCDTOCs &tocs)
{
    return AudioTrackRanges(tocs.CDTocCDExtraLBA, tocs.SessionEnds);
}
