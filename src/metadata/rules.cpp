#include "metadata/rules.h"

#include "core/settings/global_options.h"
#include "core/settings/settings.h"
#include "naming/pattern.h"
#include "tagging/text_rules.h"

#include <algorithm>

namespace
{

constexpr const wchar_t *ValueSeparator = L"\r";

void ApplyFirstGenreToAll(TrackTags &tracks)
{
    const XStr genre = tracks.front().GetValue(L"Genre");
    if (!genre.IsEmpty())
        for (NTag &tag : tracks)
            tag.SetValue(L"Genre", genre);
}

// Replaces each value of the field by the values that `rewrite` returns for it.
template <class Rewrite>
void RewriteValues(TrackTags &tracks, const wchar_t *field, Rewrite rewrite)
{
    for (NTag &tag : tracks) {
        STInternalTag *element = tag.Find(field);
        if (!element)
            continue;
        XStrList values;
        for (const XStr &value : XStrList(element->Value, ValueSeparator))
            values.Append(rewrite(value), false);
        if (!values.IsEmpty())
            element->Value = values.Join(ValueSeparator);
    }
}

// Returns the longest of the texts that `text` starts with.
XStr FindPrefix(const XStr &text, const XStrList &prefixes)
{
    XStr longest;
    for (const XStr &prefix : prefixes)
        if (prefix.Length() > longest.Length() && text.StartsWith(prefix, true))
            longest = prefix;
    return longest;
}

// Returns whether a separator belongs to the name, as in "Beatles, The" and "Vic & The Vapours".
bool IsFollowedByArticle(const XStr &separator, const XStr &next, const XStrList &knownNames)
{
    return (separator.StartsWith(L",") || separator == L" & ") && (next + L" ").StartsWith(L"The ", true) &&
           FindPrefix(next, knownNames).IsEmpty();
}

// Splits the text at the separators, except within known names such as "Simon & Garfunkel".
XStrList SplitArtist(const XStr &artist, const XStrList &separators, const XStrList &knownNames)
{
    XStrList names = {L""};
    for (XStr rest = artist; !rest.IsEmpty();) {
        XStr &name = names[names.Count() - 1];
        const XStr separator = FindPrefix(rest, separators), next = rest.Mid(separator.Length() + 1);
        const bool isStartOfWord = name.IsEmpty() || name.EndsWith(L" ");
        const int64_t known = isStartOfWord ? FindPrefix(rest, knownNames).Length() : 0;
        if (known == 0 && !separator.IsEmpty() && !IsFollowedByArticle(separator, next, knownNames)) {
            names.Add(L"");
            // The blank may also begin the next separator, as in "A, B, & C".
            rest = separator.Length() > 1 && separator.EndsWith(L" ") ? L" " + next : next;
        } else {
            name += rest.Left(std::max<int64_t>(known, 1));
            name.TrimLeft();   // a known name can follow
            rest = rest.Mid(std::max<int64_t>(known, 1) + 1);
        }
    }
    for (XStr &name : names)
        name.Trim();
    names.RemoveAll(L"");
    return names;
}

// The artist of the album is one name, whether or not the album says so, and so is each of several.
XStrList ArtistsOfAlbum(const TrackTags &tracks)
{
    XStrList albumArtists, artists;
    for (const NTag &tag : tracks) {
        albumArtists.Add(tag.GetValue(L"Album Artist"));
        if (const XStr artist = tag.GetValue(L"Artist"); !artist.IsEmpty())
            artists.Add(artist);
    }
    const bool isCommon = artists.Count() > 1 && std::ranges::all_of(artists, [&](const XStr &artist) {
                              return artist.Equals(artists[0], true);
                          });
    if (isCommon)
        albumArtists.Append(XStrList(artists[0], ValueSeparator));
    return albumArtists;
}

XStrList ArtistsOf(const NTag &tag)
{
    return {tag.GetValue(L"Artist"), ValueSeparator};
}

// Returns the artist who appears on most tracks, if those are at least 70% of all tracks.
XStr FindLeadArtist(const TrackTags &tracks)
{
    std::vector<XStrList> artistsOfTracks;
    std::ranges::transform(tracks, std::back_inserter(artistsOfTracks), ArtistsOf);
    XStr lead;
    ptrdiff_t maxCount = 0;
    for (const XStrList &artists : artistsOfTracks) {
        for (const XStr &artist : artists) {
            const ptrdiff_t count = std::ranges::count_if(
                artistsOfTracks, [&](const XStrList &other) { return other.Find(artist, true); });
            if (count > maxCount) {
                maxCount = count;
                lead = artist;
            }
        }
    }
    return maxCount * 10 >= std::ssize(tracks) * 7 ? lead : XStr();
}

void PutLeadArtistFirst(TrackTags &tracks, bool addIfMissing)
{
    const XStr lead = FindLeadArtist(tracks);
    if (lead.IsEmpty())
        return;
    for (NTag &tag : tracks) {
        XStrList artists = ArtistsOf(tag);
        // A credit such as "Ann und Bob", which no separator has split, already names the artist.
        const bool isNamed = std::ranges::any_of(
            artists, [&](const XStr &artist) { return artist.StartsWith(lead + L" ", true); });
        if (artists.RemoveAll(lead, true) == 0 && (isNamed || !addIfMissing))
            continue;
        artists.InsertAt(0, lead);
        tag.SetValue(L"Artist", artists.Join(ValueSeparator));
    }
}

// In a credit of several known artists, as in "The Band; Ann", the article belongs to the first name.
XStr MoveArticleToEnd(const XStr &credit, const XStrList &knownNames)
{
    const int64_t known = FindPrefix(credit, knownNames).Length();
    const XStr others = credit.Mid(known + 1);
    const bool isList = known > 0 && std::ranges::any_of(knownNames, [&](const XStr &name) {
                            return !name.IsEmpty() && others.EndsWith(name, true);
                        });
    const XStr artist = isList ? credit.Left(known) : credit;
    if (!artist.StartsWith(L"The ", true) || artist.Equals(L"The The", true))
        return credit;
    return artist.Mid(5) + L", The" + (isList ? others : XStr());
}

// Returns whether the album's name has the number of the disc, as in "Live, Disc 02" and "Live (CD2)".
bool NamesDisc(const XStr &album, int64_t number)
{
    for (const std::wstring_view word : {L"disc", L"disk", L"cd"})
        for (int64_t at = album.Find(word, 1, true); at > 0; at = album.Find(word, at + 1, true))
            if ((at == 1 || !iswalnum(album[at - 2])) && album.Mid(at + std::ssize(word)).ToInt64() == number)
                return true;
    return false;
}

void AddDiscNumberToAlbum(TrackTags &tracks, const XStr &pattern)
{
    int64_t number = 0, total = 0;
    ParseNumberAndTotal(tracks.front().GetValue(L"Disc"), number, total);
    if (pattern.IsEmpty() || pattern == L"(never)" || std::max(number, total) < 2)
        return;
    for (NTag &tag : tracks) {
        if (number > 0 && NamesDisc(tag.GetValue(L"Album"), number))
            continue;
        NTag variables = tag;
        variables.Add(L"[discnum]", XStr::FromInt64(number));
        variables.Add(L"[disctotal]", XStr::FromInt64(total));
        tag.SetValue(L"Album", ExpandNamingPattern(pattern, variables, {L"[discnum]", L"[disctotal]"}));
    }
}

}   // namespace

void RemoveArtistsFromGD3Titles(TrackTags &tracks, const XStr &profileKey)
{
    if (XRegistry::GetDWORD(L"GlossorbNoGD3RemoveArtistTitle", SettingsHive, profileKey.c_str()) != 0)
        return;
    for (NTag &tag : tracks) {
        const XStr artist = tag.GetValue(L"Artist");
        STInternalTag *const title = tag.Find(L"Title");
        if (!title || artist.IsEmpty())
            continue;
        for (const wchar_t *separator : {L" / ", L" /", L"/"})
            if (title->Value.ReplacePrefix(artist + separator, L""))
                break;
    }
}

void DoMetaDataRules(TrackTags &tracks, const XStr &profileKey, const XStrList &artistNames)
{
    if (tracks.empty())
        return;
    const XRegistrySnapshot settings;
    const auto text = [&](const wchar_t *name) {
        return XRegistry::GetString(name, SettingsHive, profileKey.c_str());
    };
    const auto isOn = [&](const wchar_t *offSwitch) {
        return XRegistry::GetDWORD(offSwitch, SettingsHive, profileKey.c_str()) == 0;
    };

    const XStrList replacements(text(L"GlossorbChrReplacement"), L"\r\n");
    for (NTag &tag : tracks)
        ReplaceTexts(tag, replacements);
    if (isOn(L"GlossorbNoAllGenresSame"))
        ApplyFirstGenreToAll(tracks);

    const bool detectsArtists = isOn(L"GlossorbNoDetectMultiArtists");
    if (detectsArtists)   // also if all tracks have the same credit, as in classical music
        RewriteValues(tracks, L"Artist", [](const XStr &credit) { return XStrList(credit, L"; "); });

    // The order matters: artists are split before they are counted, and ", The" is appended last, because
    // commas separate artists before.
    XStrList unsplitNames = artistNames;
    unsplitNames.Append(ArtistsOfAlbum(tracks));
    if (isOn(L"GlossorbNoReplaceCommaInArtists"))
        RewriteValues(tracks, L"Artist", [&](const XStr &artist) {
            return SplitArtist(artist, artist.Contains(L"&") ? XStrList() : XStrList{L", "}, unsplitNames);
        });
    if (detectsArtists) {
        const XStr stored = text(L"GlossorbMultiArtists");
        const XStrList separators(stored.IsEmpty() ? DefaultMultiArtistSeparators : stored.c_str(), L"\r\n");
        RewriteValues(tracks, L"Artist",
                      [&](const XStr &artist) { return SplitArtist(artist, separators, unsplitNames); });
    }
    if (const bool toAllTracks = isOn(L"GlossorbNoArtistsTo70PC");
        toAllTracks || isOn(L"GlossorbNoLeadArtistToFirst"))
        PutLeadArtistFirst(tracks, toAllTracks);
    if (isOn(L"GlossorbNoReplaceTheInArtists"))
        for (const wchar_t *field : {L"Artist", L"Album Artist"})
            RewriteValues(tracks, field, [&](const XStr &artist) {
                return XStrList{MoveArticleToEnd(artist, artistNames).c_str()};
            });
    // Now that guests are separate, it is known whether the tracks have different artists.
    if (LooksLikeCompilation(tracks))
        SetCompilation(tracks, true);

    AddDiscNumberToAlbum(tracks, text(L"GlossorbDiscNumToAlbum1"));
}
