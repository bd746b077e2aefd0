/*
 * Loads one Discogs release as JSON and converts it to tags for the tracks of a disc.
 * FetchDiscogsTags collects the listed tracks of one medium, matches them by order to the audio
 * tracks of the disc, and adds the album fields last, where tracks lack them. If the numbers of
 * tracks differ, it returns nothing, because matching by order would then assign wrong titles.
 */
#include "metadata/providers/discogs.h"

#include "metadata/providers/candidate.h"
#include "metadata/web_service.h"

using XJSON::AnyType;
using XJSON::Object;

namespace
{

// Discogs distinguishes artists of the same name by a number: "Name (2)".
XStr WithoutNamesakeNumber(const XStr &name)
{
    const std::wstring &text = name.Text();
    const size_t open = text.rfind(L" (");
    // In "Name (2)" the search for a non-digit starts at the 2 and must first stop at the closing
    // bracket, the last character. "Name (UK)" stops at the U and is kept whole.
    const bool isNumbered = open != text.npos && text.ends_with(L')') &&
                            text.find_first_not_of(L"0123456789", open + 2) == text.size() - 1;
    return isNumbered ? XStr(text.substr(0, open)) : name;
}

XStr ArtistsOf(const Object &owner)
{
    XStr text, join;
    for (const AnyType &entry : owner.Get(L"artists").AsArray()) {
        const Object &artist = entry.AsObject();
        // Here join still holds the word that followed the previous artist, so "&" between A and B
        // gives "A & B". The word after the last artist is never used.
        if (!text.IsEmpty())
            text += join.IsEmpty() || join == L"," ? XStr(L", ") : L" " + join + L" ";
        const XStr variation = TextOf(artist, L"anv");
        text += variation.IsEmpty() ? WithoutNamesakeNumber(TextOf(artist, L"name")) : variation;
        join = TextOf(artist, L"join");
    }
    return text;
}

// Returns 2 for "2-5", "2.5" and "CD2-5", 0 for a position without a disc number, and -1 for other media.
int64_t DiscOfPosition(XStr position)
{
    const size_t separator = position.Text().find_first_of(L"-.");
    if (separator == std::wstring::npos)
        return 0;
    position = position.Text().substr(0, separator);
    const bool isCD = position.ReplacePrefix(L"CD", L"");
    // "CD-5" leaves nothing after the prefix and counts as disc 1, while "DVD-1" and "A-1" have no
    // number in front of the separator and give -1.
    return position.IsEmpty() && isCD ? 1 : position.ToInt64() > 0 ? position.ToInt64() : -1;
}

// An entry that only groups other tracks, such as a symphony, is replaced by those tracks.
void CollectTracks(const XJSON::Array &list, int medium, std::vector<const Object *> &tracks)
{
    for (const AnyType &entry : list) {
        const Object &track = entry.AsObject();
        const XStr position = TextOf(track, L"position");
        // Positions without a disc number count as medium 1, so "5" is skipped when medium 2 is
        // wanted.
        const int64_t disc = DiscOfPosition(position);
        if (position.IsEmpty() || TextOf(track, L"type_") == L"heading")
            CollectTracks(track.Get(L"sub_tracks").AsArray(), medium, tracks);
        else if (disc == medium || (disc == 0 && medium == 1))
            tracks.push_back(&track);
    }
}

NTag AlbumFields(const Object &release)
{
    const Object &label = release.Get(L"labels").AsArray().At(0).AsObject();
    NTag tag;
    AddField(tag, L"Album", TextOf(release, L"title"));
    AddField(tag, L"Album Artist", ArtistsOf(release));
    AddField(tag, L"Year", YearOf(XStr::FromInt64(NumberOf(release, L"year"))));
    AddField(tag, L"Genre", release.Get(L"genres").AsArray().At(0).AsString());
    AddField(tag, L"Label", WithoutNamesakeNumber(TextOf(label, L"name")));
    if (TextOf(label, L"catno") != L"none")
        AddField(tag, L"Catalog #", TextOf(label, L"catno"));

    constexpr size_t maxStyles = 10;
    XStrList styles;
    for (const AnyType &entry : release.Get(L"styles").AsArray())
        if (const XStr style = CleanText(entry.AsString()); !style.IsEmpty() && styles.Count() < maxStyles)
            styles.Add(style);
    // Added directly, because AddField would turn the separators into spaces.
    if (!styles.IsEmpty())
        tag.Add(L"Style", styles.Join(L"\r"));
    return tag;
}

}   // namespace

TrackTags FetchDiscogsTags(const DiscRecord &disc, const Release &release)
{
    const Object response =
        DownloadJSON(ServiceURL(Service::Discogs) + "/releases/" + EscapeURLPart(release.DiscogsId));
    std::vector<const Object *> listed;
    CollectTracks(response.Get(L"tracklist").AsArray(), release.Medium, listed);
    const std::vector<size_t> indexes = disc.AudioTracks();
    if (listed.size() != indexes.size())
        return {};

    // Has an entry for data tracks as well, which get only the album fields.
    TrackTags tracks(disc.Tracks.size());
    for (size_t i = 0; i < indexes.size(); ++i) {
        AddField(tracks[indexes[i]], L"Title", TextOf(*listed[i], L"title"));
        AddField(tracks[indexes[i]], L"Artist", ArtistsOf(*listed[i]));
    }
    AddAlbumFields(tracks, AlbumFields(response));
    return tracks;
}
