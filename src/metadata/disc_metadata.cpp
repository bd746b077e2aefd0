/*
 * Judges and prepares the tags of a disc: whether they are still defaults, whether they look like
 * a compilation, whether a text came from a search, and how large the pictures may be. Edits are
 * recorded in the tags themselves, as extra fields with a prefix before the field name. The mark
 * functions build these names, and the checks use the prefixes to tell such fields from measured
 * ones.
 */
#include "metadata/disc_metadata.h"

#include "core/settings/global_options.h"
#include "core/settings/settings.h"
#include "core/text/text_tools.h"
#include "images/image_bytes.h"
#include "tags/artwork.h"

#include <algorithm>
#include <cwctype>

// A mark of typed text also starts with the first prefix, so a test for that one matches both
// kinds.
constexpr const wchar_t *EditedPrefix = L"_Edited ", *TypedTextPrefix = L"_Edited text of ";

bool IsDefaultTitle(std::wstring_view title)
{
    constexpr std::wstring_view prefix = L"Track ";
    // "Track 07" and a bare "Track " are defaults, but "Track 7b" and "track 7" are not.
    return title.empty() ||
           (title.starts_with(prefix) && title.find_first_not_of(L"0123456789", prefix.size()) == title.npos);
}

bool IsMetadataBlank(const TrackTags &tracks)
{
    return std::ranges::all_of(tracks,
                               [](const NTag &tag) { return IsDefaultTitle(tag.GetValue(L"Title")); });
}

bool HasOnlyAutomaticFields(const TrackTags &tracks)
{
    // Edit marks don't count as measured, so "_Edited Title" with a value makes the result false.
    // Marks of typed text are therefore exempted by their own prefix.
    const auto isAutomatic = [](const STInternalTag &tag) {
        return IsMeasuredField(tag.Name) || tag.Name.StartsWith(TypedTextPrefix) ||
               IsOneOfNoCase(tag.Name, {L"Track", L"Profile", L"ISRC", L"UPC"}) ||
               (tag.Name.Equals(L"Title", true) && IsDefaultTitle(tag.Value)) ||
               (tag.Value.IsEmpty() && tag.Data.empty());
    };
    return std::ranges::all_of(tracks,
                               [&](const NTag &tag) { return std::ranges::all_of(tag.Tags, isAutomatic); });
}

bool HasChosenCover(const DiscMetadata &disc)
{
    return std::ranges::any_of(disc.Tracks, [&](const NTag &tag) {
        const STInternalTag *const cover = FindCover(tag);
        // Compares the bytes with the cover that was found for the disc. One track with a
        // different cover is enough.
        return cover && cover->Data != disc.Candidates.FablewickAlbumArt;
    });
}

bool IsVariousArtists(const XStr &albumArtist)
{
    constexpr const wchar_t *names[] = {L"Various Artists", L"Various", L"VA", L"V.A.", L"V/A"};
    return std::ranges::any_of(names, [&](const wchar_t *name) { return albumArtist.Equals(name, true); });
}

bool LooksLikeCompilation(const TrackTags &tracks)
{
    XStrList artists;
    for (const NTag &tag : tracks) {
        // The first album artist decides at once, even if earlier tracks had artists. These matter
        // only if no track has an album artist.
        if (const XStr albumArtist = tag.GetValue(L"Album Artist"); !albumArtist.IsEmpty())
            return IsVariousArtists(albumArtist);
        if (const XStr artist = tag.GetFirstValue(L"Artist"); !artist.IsEmpty())
            artists.Add(artist);
    }
    return !artists.IsEmpty() && CommonArtist(artists).IsEmpty();
}

XStr CommonArtist(const XStrList &artists)
{
    XStr shortest;
    for (const XStr &artist : artists)
        if (shortest.IsEmpty() || (!artist.IsEmpty() && artist.Length() < shortest.Length()))
            shortest = artist;
    // After the shortest name, an artist must end or go on with neither a letter nor a digit.
    // "Band" and "Band feat. Guest" have "Band" in common, but "Band" and "Bandits" have nothing.
    // Empty artists are ignored.
    const bool isCommon = std::ranges::all_of(artists, [&](const XStr &artist) {
        const XStr rest = artist.Mid(shortest.Length() + 1);
        return artist.IsEmpty() ||
               (artist.StartsWith(shortest, true) && (rest.IsEmpty() || std::iswalnum(rest[0]) == 0));
    });
    return isCommon ? shortest : XStr();
}

void SetCompilation(TrackTags &tracks, bool isCompilation)
{
    for (NTag &tag : tracks) {
        // Removing the field first avoids a second one. If the disc is no compilation, the field
        // is absent rather than "0".
        tag.RemoveByName(L"Compilation");
        if (isCompilation)
            tag.Add(L"Compilation", L"1");
    }
}

XStr EditedMark(const XStr &field)
{
    return EditedPrefix + field;
}

XStr TypedTextMark(const XStr &field)
{
    return TypedTextPrefix + field;
}

XStr SearchTextMark(const XStr &field)
{
    return TypedTextMark(L"search for " + field);
}

bool IsSearchText(const NTag &tag, const XStr &field)
{
    const XStr text = tag.GetValue(field);
    const bool wasTypedAgain = tag.GetValue(TypedTextMark(field)) == text;   // into the field itself
    // If the field and its search mark both hold "Foo", this is true until the field changes or
    // "Foo" is also stored under the mark for typed text.
    return !text.IsEmpty() && tag.GetValue(SearchTextMark(field)) == text && !wasTypedAgain;
}

bool IsMeasuredField(std::wstring_view name)
{
    // Covers and edit marks start with an underscore too, but aren't measured. Otherwise, the
    // cache would drop the edit marks.
    if (name.starts_with(L'_'))   // "_CRC", "_cdgap", "_cdindex", "_TrackTechnical"
        return !IsAlbumArtName(name) && !name.starts_with(EditedPrefix);
    return IsRipResult(name);
}

bool IsRipResult(std::wstring_view name)
{
    return IsOneOfNoCase(
        name, {L"CorrivexDiscID", L"CorrivexResult", L"_CRC", L"_HDCD", L"_RipError", L"_LastRipCRC"});
}

void ShrinkDiscArtwork(TrackTags &tracks, const XStr &profileKey)
{
    const auto limit = [&](const wchar_t *name, int32_t minimum) {
        // The setting only counts if it exceeds the minimum: 1200 pixels become 3000. Comparing
        // signed numbers also raises a negative value to the minimum, before the cast could make
        // it huge.
        const int32_t value = XRegistry::GetDWORD(name, SettingsHive, profileKey.c_str());
        return static_cast<uint32_t>(std::max(value, minimum));
    };
    const uint32_t pixels = limit(L"AlbumArtResize", 3000), kilobytes = limit(L"AlbumArtResizeKB", 5000);

    std::vector<XMem *> pictures;
    for (NTag &tag : tracks)
        for (STInternalTag &element : tag.Tags)
            if (IsAlbumArtName(element.Name))
                pictures.push_back(&element.Data);

    while (!pictures.empty()) {
        XMem *const first = pictures.front();
        // Gathers all pictures equal to the first at the end, including the first itself. Only
        // pointers move, so "first" stays valid. A cover on 12 tracks is shrunk once and then
        // copied to the others.
        const auto copies = std::partition(pictures.begin(), pictures.end(),
                                           [&](const XMem *other) { return *other != *first; });
        if (ShrinkImageBytes(*first, pixels, kilobytes))
            std::for_each(copies, pictures.end(), [&](XMem *copy) { *copy = *first; });
        // At least the first picture is removed in each round, so the loop ends.
        pictures.erase(copies, pictures.end());
    }
}
