#include "metadata/providers/on_disc.h"

#include "metadata/cd_text.h"
#include "metadata/providers/candidate.h"

#include <algorithm>

TrackTags ReadCDTextTags(const DiscRecord &disc)
{
    std::map<int, CDTextEntry> entries = ParseCDText(disc.CDText);
    if (entries.empty())
        return {};
    TrackTags tracks(disc.Tracks.size());
    for (const size_t place : disc.AudioTracks()) {
        const CDTextEntry &entry = entries[disc.Tracks[place].Number];
        AddField(tracks[place], L"Title", entry.Title);
        AddField(tracks[place], L"Artist", entry.Artist);
        AddField(tracks[place], L"Composer", entry.Composer);
    }
    NTag album;
    AddField(album, L"Album", entries[0].Title);
    AddField(album, L"Album Artist", entries[0].Artist);
    AddField(album, L"Composer", entries[0].Composer);
    AddAlbumFields(tracks, album);
    return tracks;
}

TrackTags ReadCodeTags(const DiscRecord &disc)
{
    TrackTags tracks(disc.Tracks.size());
    for (size_t place = 0; place < tracks.size(); ++place) {
        AddField(tracks[place], L"ISRC", disc.Tracks[place].ISRC);
        AddField(tracks[place], L"UPC", disc.UPC);
    }
    if (std::ranges::all_of(tracks, [](const NTag &tag) { return tag.Tags.empty(); }))
        return {};
    return tracks;
}
