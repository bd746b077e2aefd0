/*
 * Combines what several providers found into one tag per track, and writes such tags into those of
 * a disc without losing text that must stay. MergeCandidates settles each field among the
 * candidates, and AddFrontCover can add a picture to the result. ApplyFoundTags changes the disc's
 * tags in place: it handles each track's text first, then its sort names and finally its pictures.
 * The ExistingText value decides which side wins where both have something.
 */
#include "metadata/merge.h"

#include "artwork/tag_artwork.h"
#include "core/text/text_tools.h"
#include "tags/tag_text.h"

#include <algorithm>
#include <functional>

namespace
{

// Needs at least one value. Among equally frequent values the earliest wins, since max_element
// returns the first maximum: B, C, C gives C, but B, C gives B.
XStr ChooseValue(const XStrList &values, bool byMajority)
{
    const auto votes = [&](const XStr &value) {
        return std::ranges::count_if(values, [&](const XStr &other) { return other.Equals(value, true); });
    };
    return byMajority ? *std::ranges::max_element(values, {}, votes) : values[0];
}

// A placeholder such as "Track 3" counts as a gap, so a found title replaces it even when existing
// text is kept.
bool IsGap(const STInternalTag &element)
{
    return element.Name.Equals(L"Title", true) ? IsDefaultTitle(element.Value) : element.Value.IsEmpty();
}

// Placeholder titles survive, so that a track for which no title is found still has one.
bool IsNeverRemoved(const STInternalTag &element)
{
    return IsKeptByLookups(element.Name) || (element.Name.Equals(L"Title", true) && IsGap(element));
}

void ApplyPictures(NTag &tag, NTag &found, bool keepExisting)
{
    // Every track has its own copy of the cover. On a new disc, the copies are moved, which
    // keeps the instant lookup fast.
    if (std::ranges::none_of(tag.Tags, IsAlbumArtName, &STInternalTag::Name)) {
        for (STInternalTag &element : found.Tags)
            if (IsAlbumArtName(element.Name))
                tag.Tags.push_back(std::move(element));
        return;
    }
    ArtworkList pictures = artWorkElems(found);
    if (pictures.empty())
        return;
    ArtworkList others = artWorkElems(tag);
    const auto removeTypesOf = [](const ArtworkList &winners, ArtworkList &losers) {
        std::erase_if(losers, [&](const QXArtworkElem &picture) {
            return std::ranges::count(winners, picture.artDescription, &QXArtworkElem::artDescription) > 0;
        });
    };
    // After the swap, "pictures" holds the winners in both modes. Suppose both sides have a
    // picture described as A, and the lookup also has B: keepExisting gives the old A and the new
    // B, otherwise both are new.
    if (keepExisting)
        std::swap(pictures, others);
    removeTypesOf(pictures, others);
    pictures.insert(pictures.end(), others.begin(), others.end());
    // The front cover comes first, because rips save the first picture as the cover file.
    std::stable_partition(pictures.begin(), pictures.end(), std::mem_fn(&QXArtworkElem::isFrontCover));
    setArtworks(tag, pictures);
}

}   // namespace

// The bar code and the ISRC are only protected if the disc record has its own. The index must be
// valid in disc.Tracks.
bool IsNeverReplaced(const XStr &name, const DiscRecord &disc, size_t index)
{
    return name.Equals(L"Rating", true) || (name.Equals(L"UPC", true) && !disc.UPC.IsEmpty()) ||
           (name.Equals(L"ISRC", true) && !disc.Tracks[index].ISRC.IsEmpty());
}

// The ripper itself sets "Track" and "Profile".
bool IsKeptByLookups(std::wstring_view field)
{
    // This only guards against removal. A found UPC can still overwrite the old one where
    // ApplyFoundTags does not protect it.
    return IsAlbumArtName(field) || IsMeasuredField(field) ||
           IsOneOfNoCase(field, {L"Rating", L"ISRC", L"UPC", L"Track", L"Profile"});
}

// Each candidate needs as many tracks as the first one, since all are read with the same index.
TrackTags MergeCandidates(const std::vector<const TrackTags *> &candidates, bool byMajority)
{
    TrackTags merged(candidates.empty() ? 0 : candidates.front()->size());
    for (size_t index = 0; index < merged.size(); ++index) {
        for (const TrackTags *candidate : candidates) {
            for (const STInternalTag &element : (*candidate)[index].Tags) {
                if (merged[index].Contains(element.Name))
                    continue;
                // The values keep the order of the candidates, which decides ties in ChooseValue.
                // If none is left, the field is omitted.
                XStrList values;
                for (const TrackTags *voter : candidates)
                    values.Add((*voter)[index].GetValue(element.Name));
                values.RemoveAll(L"");
                if (!values.IsEmpty())
                    merged[index].Add(element.Name, ChooseValue(values, byMajority));
            }
        }
        // Some providers file albums such as "Mozart: Requiem" under "Various".
        const XStr artist = merged[index].GetValue(L"Album Artist");
        // The two fields may come from different candidates: if one sets "Compilation" and another
        // names Mozart as album artist, "Compilation" goes. Without an album artist it stays.
        if (!artist.IsEmpty() && !IsVariousArtists(artist))
            merged[index].RemoveByName(L"Compilation");
    }
    return merged;
}

void RemoveIncompleteNames(TrackTags &tracks, const TrackTags &found)
{
    const bool areUntitled = IsMetadataBlank(tracks);
    for (const wchar_t *const field : {L"Album", L"Artist", L"Album Artist"}) {
        const XStr typed = tracks.empty() ? XStr() : tracks[0].GetValue(field);
        const auto isSame = [&](const NTag &tag) { return tag.GetValue(field) == typed; };
        const auto isPart = [&](const NTag &tag) {
            const XStr name = tag.GetValue(field);
            return (areUntitled && name.Contains(typed, true)) ||
                   (!name.IsEmpty() && XStr(field) == L"Artist" && IsVariousArtists(typed));
        };
        // A removed name becomes a gap that ApplyFoundTags fills. "Beatles" gives way to a found
        // "The Beatles" while all titles are default titles, but stays once a title was typed. A
        // name that differs between the tracks is left alone.
        if (!typed.IsEmpty() && std::ranges::all_of(tracks, isSame) && std::ranges::any_of(found, isPart))
            for (NTag &tag : tracks)
                tag.RemoveByName(field);
    }
}

// Otherwise, the next rip would go to another folder if the found artist is spelt in another way. What was
// typed for a sampler, such as "Diverse", can only be meant for the album.
static void KeepArtistForAlbum(TrackTags &tracks, TrackTags &found)
{
    const XStr artist = tracks.empty() ? XStr() : tracks[0].GetValue(L"Artist");
    const auto isTypedOnlyThere = [&](const NTag &tag) {
        return tag.GetValue(L"Artist") == artist && tag.GetValue(L"Album Artist").IsEmpty() &&
               !IsSearchText(tag, L"Artist");
    };
    if (artist.IsEmpty() || IsVariousArtists(artist) || !std::ranges::all_of(tracks, isTypedOnlyThere))
        return;
    const auto isByAlbumArtist = [](const NTag &tag) {
        return !tag.GetValue(L"Artist").IsEmpty() && tag.GetValue(L"Artist") == tag.GetValue(L"Album Artist");
    };
    const auto isOnSampler = [&](const NTag &tag) {
        return IsVariousArtists(tag.GetValue(L"Album Artist")) && !tag.GetValue(L"Artist").IsEmpty() &&
               tag.GetValue(L"Artist") != artist;
    };
    // Typed titles show whether the services have found this disc, and not another one of the same length.
    bool isThisDisc = IsMetadataBlank(tracks);
    // A single equal title is enough.
    for (size_t index = 0; index < std::min(tracks.size(), found.size()); ++index)
        isThisDisc |= tracks[index].GetValue(L"Title").Equals(found[index].GetValue(L"Title"), true);
    const bool isSampler = isThisDisc && std::ranges::all_of(found, isOnSampler);
    // If "Summer Hits" was typed as the artist, the tracks lose it and take the artists found for
    // them, while the album artist becomes "Summer Hits".
    if (isSampler)
        for (NTag &tag : tracks)
            tag.RemoveByName(L"Artist");
    // The typed tags have no album artist at this point, so the one set here fills that gap later.
    if (isSampler || std::ranges::any_of(found, isByAlbumArtist))
        for (NTag &tag : found)
            tag.SetValue(L"Album Artist", artist);
}

void ApplyFoundTags(TrackTags &tracks, TrackTags found, const DiscRecord &disc, ExistingText existing)
{
    tracks.resize(disc.Tracks.size());
    // Both calls must precede the loop, because they create the gaps that it fills and change the
    // album artist that it copies.
    if (existing == ExistingText::Kept) {
        RemoveIncompleteNames(tracks, found);
        KeepArtistForAlbum(tracks, found);
    }
    for (size_t index = 0; index < std::min(tracks.size(), found.size()); ++index) {
        NTag &tag = tracks[index];
        if (existing == ExistingText::Removed)
            std::erase_if(tag.Tags, std::not_fn(IsNeverRemoved));
        // Copied before found text overwrites the names, but after the removal above, so that
        // discarded sort names are not put back below.
        NTag own;
        for (int pair = 0; pair < SortTagPairCount(); ++pair)
            for (const wchar_t *const name : {SortTagPairName(pair), SortTagPairSortName(pair)})
                if (const STInternalTag *const element = tag.Find(name))
                    own.Tags.push_back(*element);
        for (STInternalTag &element : found[index].Tags) {
            if (IsAlbumArtName(element.Name) || IsMeasuredField(element.Name))
                continue;
            NormalizeSpaces(element.Value);
            const STInternalTag *old = tag.Find(element.Name);
            const bool isProtected =
                existing == ExistingText::Kept || IsNeverReplaced(element.Name, disc, index);
            // With Kept, a found artist replaces a missing or empty one, or one that came from a
            // search, but not one that was typed. In the other modes, only the fields of
            // IsNeverReplaced resist.
            if (!old || IsGap(*old) || !isProtected || IsSearchText(tag, element.Name))
                tag.Put(element);
        }
        RemoveOtherSortNames(found[index], tag);
        // Without its name, an own sort name would sort the song under somebody else.
        for (int pair = 0; pair < SortTagPairCount(); ++pair) {
            const STInternalTag *const name = own.Find(SortTagPairName(pair));
            const STInternalTag *const sortName = own.Find(SortTagPairSortName(pair));
            // If "Bob Dylan" became "Queen" and no sort name was found, "Dylan, Bob" has to go. If
            // the name is unchanged, its sort name is restored in case it was lost. Filling a gap
            // does not count as replacing.
            const bool isReplaced = name && !IsGap(*name) && tag.GetValue(name->Name) != name->Value;
            if (!sortName)
                continue;
            if (isReplaced && !found[index].Contains(sortName->Name))
                tag.RemoveByName(sortName->Name);
            else if (!isReplaced && !tag.Contains(sortName->Name))
                tag.Put(*sortName);
        }
        ApplyPictures(tag, found[index], existing == ExistingText::Kept);
    }
}

void AddFrontCover(TrackTags &tracks, const XMem &bytes)
{
    // Without a cover, the tags stay as they are.
    if (bytes.empty())
        return;
    for (NTag &tag : tracks)
        tag.AddAlbumArt(AlbumArtTypeFromName(FrontCoverType), {}, bytes);
}
