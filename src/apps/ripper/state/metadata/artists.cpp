#include "apps/ripper/state/metadata/artists.h"

#include <algorithm>

void swapArtistAndTitle(ShownDisc &disc)
{
    std::vector<size_t> tracks = disc.selectedOrAll();
    std::erase_if(tracks, [&](size_t index) { return !disc.tracks()[index].isAudio; });
    disc.editTags([&](TrackTags &tags) {
        for (const size_t index : tracks.empty() ? disc.audioTracks() : tracks) {
            const XStr artist = tags[index].TakeValue(L"Artist");
            tags[index].Add(L"Artist", tags[index].TakeValue(L"Title"));
            tags[index].Add(L"Title", artist);
        }
    });
}

static void splitTitle(NTag &tag, std::wstring_view separator)
{
    XStr title, artist;
    tag.TakeValue(L"Title").SplitAt(separator, title, artist);
    title.Trim();
    artist.Trim();
    tag.RemoveByName(L"Artist");
    tag.Add(L"Title", title);
    tag.Add(L"Artist", artist);
}

static void setAlbumArtist(TrackTags &tracks, const XStr &artist)
{
    for (NTag &tag : tracks) {
        tag.RemoveByName(L"Album Artist");
        if (!artist.IsEmpty())
            tag.Add(L"Album Artist", artist);
    }
}

// Returns what services have for a disc with these artists. If the user has decided whether it is a
// compilation, the naming pattern has to choose the folder, and there is no album artist.
static XStr albumArtistFor(TrackTags tracks)
{
    setAlbumArtist(tracks, {});
    const bool isCompilation = LooksLikeCompilation(tracks);
    if (isCompilation != std::ranges::any_of(tracks, &NTag::IsCompilation))
        return {};
    if (isCompilation)
        return L"Various Artists";
    XStr shortest;   // without the guests of some tracks
    for (const NTag &tag : tracks)
        if (const XStr artist = tag.GetValue(L"Artist");
            shortest.IsEmpty() || (!artist.IsEmpty() && artist.Length() < shortest.Length()))
            shortest = artist;
    return shortest;
}

void updateAlbumArtist(TrackTags before, TrackTags &edited, bool isTyped)
{
    const auto isFilledIn = [filledIn = albumArtistFor(before)](const NTag &tag) {
        return tag.GetValue(L"Album Artist") == filledIn;
    };
    const bool fillsIn =
        isTyped && std::ranges::all_of(before, isFilledIn) && std::ranges::all_of(edited, isFilledIn);
    if (fillsIn) {
        setAlbumArtist(before, {});
        setAlbumArtist(edited, {});
    }
    const bool wasMarked = std::ranges::any_of(before, &NTag::IsCompilation);
    const bool isCompilation = LooksLikeCompilation(edited);
    if (wasMarked == LooksLikeCompilation(before) && wasMarked != isCompilation)
        SetCompilation(edited, isCompilation);
    if (fillsIn)
        setAlbumArtist(edited, albumArtistFor(edited));
}

void detectArtistsInTitles(ShownDisc &disc)
{
    const std::vector<size_t> audio = disc.withoutExtraTracks(disc.audioTracks());
    disc.editTags([&](TrackTags &tags) {
        const auto differ = [&](size_t a, size_t b) {
            const XStr earlier = tags[a].GetFirstValue(L"Artist");
            return !earlier.IsEmpty() && earlier != tags[b].GetFirstValue(L"Artist");
        };
        for (const wchar_t *separator : {L" / ", L"/", L" - ", L"-", L"\\"}) {
            if (!std::ranges::all_of(
                    audio, [&](size_t i) { return tags[i].GetValue(L"Title").Contains(separator); }))
                continue;
            for (const size_t index : audio)
                splitTitle(tags[index], separator);
            if (std::ranges::adjacent_find(audio, differ) != audio.end())
                for (const size_t index : audio)
                    tags[index].SetValue(L"Compilation", L"1");
            return;   // what is left of the titles may contain the next separator, as in "Song - Live"
        }
    });
}
