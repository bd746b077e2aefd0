#include "metadata/rules.h"

#include "core/settings/global_options.h"
#include "core/settings/settings.h"
#include "naming/pattern.h"

#include <algorithm>

namespace
{

constexpr const wchar_t *ValueSeparator = L"\r";

void ReplaceTexts(TrackTags &tracks, const XStrList &pairs)
{
    for (size_t i = 0; i + 1 < pairs.Count(); i += 2) {
        const int64_t marker = pairs[i].Find(L"[nocase]");
        const XStr find = marker ? pairs[i].Left(marker - 1) : pairs[i];
        const XStr replacement = pairs[i + 1] == L"[remove]" ? XStr() : pairs[i + 1];
        for (NTag &tag : tracks)
            for (STInternalTag &element : tag.Tags)
                element.Value.Replace(find, replacement, marker != 0);
    }
}

void ApplyFirstGenreToAll(TrackTags &tracks)
{
    const XStr genre = tracks.front().GetValue(L"Genre");
    if (!genre.IsEmpty())
        for (NTag &tag : tracks)
            tag.SetValue(L"Genre", genre);
}

// Replaces each artist and album artist by the values that `rewrite` returns for it.
template <class Rewrite>
void RewriteArtists(TrackTags &tracks, Rewrite rewrite)
{
    for (NTag &tag : tracks) {
        for (const wchar_t *field : {L"Artist", L"Album Artist"}) {
            STInternalTag *element = tag.Find(field);
            if (!element)
                continue;
            XStrList values;
            for (const XStr &artist : XStrList(element->Value, ValueSeparator))
                values.Append(rewrite(artist), false);
            if (!values.IsEmpty())
                element->Value = values.Join(ValueSeparator);
        }
    }
}

XStrList SplitArtist(XStr artist, const XStrList &separators)
{
    for (const XStr &separator : separators)
        artist.Replace(separator, ValueSeparator, true);
    XStrList names;
    for (XStr name : XStrList(artist, ValueSeparator)) {
        name.Trim();
        if (name.Equals(L"The", true) && !names.IsEmpty())   // "Beatles, The" is one name
            names[names.Count() - 1] += L", " + name;
        else if (!name.IsEmpty())
            names.Add(name);
    }
    return names;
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
        if (artists.RemoveAll(lead, true) == 0 && !addIfMissing)
            continue;
        artists.InsertAt(0, lead);
        tag.SetValue(L"Artist", artists.Join(ValueSeparator));
    }
}

XStrList MoveArticleToEnd(const XStr &artist)
{
    return {(artist.StartsWith(L"The ", true) ? artist.Mid(5) + L", The" : artist).c_str()};
}

void AddDiscNumberToAlbum(TrackTags &tracks, const XStr &pattern)
{
    int64_t number = 0, total = 0;
    ParseNumberAndTotal(tracks.front().GetValue(L"Disc"), number, total);
    if (pattern.IsEmpty() || pattern == L"(never)" || std::max(number, total) < 2)
        return;
    for (NTag &tag : tracks) {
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

void DoMetaDataRules(TrackTags &tracks, const XStr &profileKey)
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

    ReplaceTexts(tracks, XStrList(text(L"GlossorbChrReplacement"), L"\r\n"));
    if (isOn(L"GlossorbNoAllGenresSame"))
        ApplyFirstGenreToAll(tracks);

    // The order matters: artists are split before they are counted, and ", The" is appended last, because
    // commas separate artists before.
    if (isOn(L"GlossorbNoReplaceCommaInArtists"))
        RewriteArtists(tracks, [](const XStr &artist) {
            return SplitArtist(artist, artist.Contains(L"&") ? XStrList() : XStrList{L","});
        });
    if (isOn(L"GlossorbNoDetectMultiArtists")) {
        const XStr stored = text(L"GlossorbMultiArtists");
        const XStrList separators(stored.IsEmpty() ? DefaultMultiArtistSeparators : stored.c_str(), L"\r\n");
        RewriteArtists(tracks, [&](const XStr &artist) { return SplitArtist(artist, separators); });
    }
    if (const bool toAllTracks = isOn(L"GlossorbNoArtistsTo70PC");
        toAllTracks || isOn(L"GlossorbNoLeadArtistToFirst"))
        PutLeadArtistFirst(tracks, toAllTracks);
    if (isOn(L"GlossorbNoReplaceTheInArtists"))
        RewriteArtists(tracks, MoveArticleToEnd);

    AddDiscNumberToAlbum(tracks, text(L"GlossorbDiscNumToAlbum1"));
}
