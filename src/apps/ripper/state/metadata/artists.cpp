/*
 * Moves names between the artist and title fields, and adapts the album artist and the compilation
 * mark to the result. The functions that take a ShownDisc to change do so through editTags(),
 * whereas the two update functions compare the state before an edit with the edited tags and
 * change only the latter. keepVariousArtists() serves both typed artists and those found in
 * titles.
 */
#include "apps/ripper/state/metadata/artists.h"

#include <algorithm>

void swapArtistAndTitle(ShownDisc &disc)
{
    std::vector<size_t> tracks = disc.selectedOrAll();
    // If only data tracks were selected, nothing is left here, and the loop below takes all audio
    // tracks instead.
    std::erase_if(tracks, [&](size_t index) { return !disc.tracks()[index].isAudio; });
    disc.editTags([&](TrackTags &tags) {
        for (const size_t index : tracks.empty() ? disc.audioTracks() : tracks) {
            const XStr artist = tags[index].TakeValue(L"Artist"), title = tags[index].TakeValue(L"Title");
            // A placeholder must not become an artist: the artist "Night" with the title "Track 1"
            // turns into the title "Night" without an artist.
            if (title != disc.tracks()[index].record->theTrack.Name())   // "Track 1" stands for none
                tags[index].Add(L"Artist", title);
            tags[index].Add(L"Title", artist);
            const XStr artistSort = tags[index].TakeValue(L"Artist Sort"),
                       titleSort = tags[index].TakeValue(L"Title Sort");
            if (!titleSort.IsEmpty())
                tags[index].Add(L"Artist Sort", titleSort);
            if (!artistSort.IsEmpty())
                tags[index].Add(L"Title Sort", artistSort);
        }
    });
}

static void splitTitle(NTag &tag, std::wstring_view separator)
{
    // The part before the separator is the title: "Night / Anna" gives the title "Night" and the
    // artist "Anna". Trimming matters for separators without spaces, as in "Night/ Anna".
    XStr title, artist;
    tag.TakeValue(L"Title").SplitAt(separator, title, artist);
    title.Trim();
    artist.Trim();
    // The title was taken out above, but the old artist is still there and would remain beside the
    // new one.
    tag.RemoveByName(L"Artist");
    tag.Add(L"Title", title);
    tag.Add(L"Artist", artist);
}

static bool haveDifferentArtists(const TrackTags &tracks)
{
    // Tracks without an artist and those by "Various Artists" don't count, so a disc where one
    // real artist has been typed so far has no different ones.
    XStrList artists;
    for (const NTag &tag : tracks)
        if (const XStr artist = tag.GetFirstValue(L"Artist"); !artist.IsEmpty() && !IsVariousArtists(artist))
            artists.Add(artist);
    return !artists.IsEmpty() && CommonArtist(artists).IsEmpty();
}

// "Various Artists" may be typed before the tracks get their own artists. It is meant for the album then,
// unless only one track had it.
static void keepVariousArtists(const TrackTags &before, TrackTags &edited)
{
    // Take three tracks by "Various Artists". Typing "Anna" on the first changes nothing here.
    // Typing "Ben" on the second does: two tracks still had the old name before this edit, and now
    // two artists differ, so the name moves to the album artist.
    XStrList various;
    for (const NTag &tag : before)
        if (const XStr artist = tag.GetValue(L"Artist"); IsVariousArtists(artist))
            various.Add(artist);
    const bool hasAlbumArtist =
        std::ranges::any_of(edited, [](const NTag &tag) { return !tag.GetValue(L"Album Artist").IsEmpty(); });
    // Until a second artist is typed, the user may be correcting the tracks of a single one.
    if (various.Count() > 1 && !hasAlbumArtist && !haveDifferentArtists(before) &&
        haveDifferentArtists(edited))
        for (NTag &tag : edited)
            tag.SetValue(L"Album Artist", various[0]);
}

void updateCompilation(const TrackTags &before, TrackTags &edited)
{
    // This comes before the return below, because a decision about the compilation mark says
    // nothing about the album artist.
    keepVariousArtists(before, edited);
    if (std::ranges::any_of(before, [](const NTag &tag) { return tag.Contains(EditedMark(L"Compilation")); }))
        return;   // the user has decided
    const bool wasMarked = std::ranges::any_of(before, &NTag::IsCompilation);
    const bool isCompilation = LooksLikeCompilation(edited);
    // The mark changes only if it agreed with the guess before the edit and the edit changed the
    // guess. A disc that was marked although its tracks didn't look like a compilation keeps its
    // mark.
    if (wasMarked == LooksLikeCompilation(before) && wasMarked != isCompilation)
        SetCompilation(edited, isCompilation);
}

void updateAlbumArtist(const ShownDisc &disc, TrackTags &edited)
{
    // The disc must still hold the tags from before the edit, since the old names are read from
    // it. At least one regular track is needed, as the first one supplies the names to compare.
    const std::vector<size_t> tracks = disc.withoutExtraTracks(disc.allTracks());
    const XStr old = disc.tracks()[tracks[0]].tags.GetValue(L"Album Artist");
    const XStr artist = edited[tracks[0]].GetValue(L"Artist");
    // Each regular track must have had the old name as artist and album artist, and must now have
    // the same new artist. Correcting "Nigth Band" on one track of ten leaves the album artist
    // alone.
    const bool isForAlbum = std::ranges::all_of(tracks, [&](size_t index) {
        const NTag &before = disc.tracks()[index].tags;
        return before.GetValue(L"Album Artist") == old && before.GetValue(L"Artist") == old &&
               !before.Contains(EditedMark(L"Album Artist")) && edited[index].GetValue(L"Artist") == artist;
    });
    // Who splits "Simon & Garfunkel" into two artists keeps the album in one folder.
    const bool isName = !artist.IsEmpty() && !artist.Contains(L"\r");
    // The extra tracks were left out of the comparison, but get the new album artist as well, so
    // that the disc keeps a single one.
    if (isForAlbum && isName && !old.IsEmpty() && !IsVariousArtists(old) && !disc.trackList()->ripAsOne())
        for (NTag &tag : edited)
            tag.SetValue(L"Album Artist", artist);
}

bool detectArtistsInTitles(ShownDisc &disc)
{
    bool isFound = false;
    // A hidden track often lacks the separator and would otherwise prevent the detection for the
    // whole disc.
    const std::vector<size_t> audio = disc.withoutExtraTracks(disc.audioTracks());
    disc.editTags([&](TrackTags &tags) {
        // The artists are overwritten below, and keepVariousArtists() needs to know who they were.
        const TrackTags before = tags;
        const auto differ = [&](size_t a, size_t b) {
            const XStr earlier = tags[a].GetFirstValue(L"Artist");
            return !earlier.IsEmpty() && earlier != tags[b].GetFirstValue(L"Artist");
        };
        // A typed title has a hyphen where those from a web page have a long dash.
        for (const XStrList &separators : std::initializer_list<XStrList>{
                 {L" / "}, {L"/"}, {L" - "}, {L" – "}, {L" — "}, {L" - ", L" – ", L" — "}, {L"-"}, {L"\\"}}) {
            // In the group of three dashes, each title may have a different one, such as "Night -
            // Anna" beside "Rain — Ben". The groups with one entry demand the same separator in
            // all titles. Spaced separators are tried before bare ones, so that "Semi-Dark - Anna"
            // is split at the right hyphen.
            const auto separatorOf = [&](size_t index) {
                const XStr title = tags[index].GetValue(L"Title");
                return std::ranges::find_if(separators,
                                            [&](const XStr &each) { return title.Contains(each); });
            };
            // One title without the separator rules out the group, so no disc is split in part.
            if (std::ranges::any_of(audio, [&](size_t i) { return separatorOf(i) == separators.end(); }))
                continue;
            for (const size_t index : audio)
                splitTitle(tags[index], *separatorOf(index));
            keepVariousArtists(before, tags);
            // One pair of neighbours with different artists is enough: Anna, Anna, Ben marks all
            // these tracks, while Anna on each track marks none.
            if (std::ranges::adjacent_find(audio, differ) != audio.end())
                for (const size_t index : audio)
                    tags[index].SetValue(L"Compilation", L"1");
            isFound = true;
            return;   // what is left of the titles may contain the next separator, as in "Song - Live"
        }
    });
    return isFound;
}
