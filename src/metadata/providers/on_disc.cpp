/*
 * Turns what the disc itself carries into one tag per track: CD-Text gives titles and names, and
 * the codes give ISRC and UPC. Both functions return an empty list when the disc has nothing to
 * offer, and otherwise a list with the same indices as `disc.Tracks`.
 */
#include "metadata/providers/on_disc.h"

#include "metadata/cd_text.h"
#include "metadata/providers/candidate.h"
#include "tags/tag_text.h"

#include <algorithm>

TrackTags ReadCDTextTags(const DiscRecord &disc)
{
    std::map<int, CDTextEntry> entries = ParseCDText(disc.CDText);
    if (entries.empty())
        return {};
    // Sized for all tracks, so the tags of data tracks stay in place without CD-Text of their own.
    TrackTags tracks(disc.Tracks.size());
    for (const size_t index : disc.AudioTracks()) {
        // Entries are keyed by track number, not by index. A track without an entry gets an empty
        // one here.
        const CDTextEntry &entry = entries[disc.Tracks[index].Number];
        AddField(tracks[index], L"Title", entry.Title);
        AddField(tracks[index], L"Artist", entry.Artist);
        AddField(tracks[index], L"Composer", entry.Composer);
    }
    // Entry 0 describes the whole disc.
    NTag album;
    AddField(album, L"Album", entries[0].Title);
    AddField(album, L"Album Artist", entries[0].Artist);
    AddField(album, L"Composer", entries[0].Composer);
    AddAlbumFields(tracks, album);
    // As in typed texts. The artists of the tracks are divided by a rule, which the user can switch off.
    for (NTag &tag : tracks)
        for (const wchar_t *const field : {L"Album Artist", L"Composer"})
            if (STInternalTag *const element = tag.Find(field))
                element->Value = SplitFieldValues(field, element->Value);
    return tracks;
}

TrackTags ReadCodeTags(const DiscRecord &disc)
{
    TrackTags tracks(disc.Tracks.size());
    for (size_t index = 0; index < tracks.size(); ++index) {
        AddField(tracks[index], L"ISRC", disc.Tracks[index].ISRC);
        AddField(tracks[index], L"UPC", disc.UPC);
    }
    // Tags that are all empty count as no result.
    if (std::ranges::all_of(tracks, [](const NTag &tag) { return tag.Tags.empty(); }))
        return {};
    return tracks;
}
