/*
 * Finds the release of a disc on MusicBrainz and converts it to tags. FindReleaseOfDisc asks by
 * disc id and track offsets, FittingMedia keeps the media whose number of tracks suits the disc,
 * ClosestMedium picks one of them, and ReadRelease copies its fields. FindReleaseByBarCode
 * searches first, then downloads the release and picks among its media. The other functions return
 * editions or search results, or read each fitting medium of a given release. A Medium points into
 * the downloaded JSON, so that response must be kept until ReadRelease or ReadMatch has copied
 * what is needed.
 */
#include "metadata/providers/musicbrainz.h"

#include "core/text/letter_case.h"
#include "metadata/disc_ids.h"
#include "metadata/providers/candidate.h"
#include "metadata/web_service.h"

#include <algorithm>
#include <map>

using XJSON::AnyType;
using XJSON::Array;
using XJSON::Object;

namespace
{

// Shared by the disc query and DownloadRelease, so that ReadRelease finds the same members in both
// responses.
const std::string Includes =
    "fmt=json&inc=recordings+artist-credits+labels+isrcs+release-groups+genres+url-rels";

// `member` is "name" for the name as printed on the release, or "sort-name".
const XStr &CreditedName(const Object &entry, std::wstring_view member = L"name")
{
    const XStr &printed = entry.Get(member).AsString();
    // The credit can lack the member, as with "sort-name", and then the artist's own is used. The
    // reference points into the entry, which must outlive it.
    return printed.IsEmpty() ? entry.Get(L"artist").AsObject().Get(member).AsString() : printed;
}

XStr JoinCredit(const Array &credit, std::wstring_view member = L"name")
{
    XStr text;
    // The join phrase brings its own spaces, as " & " between A and B, so the text is cleaned only
    // when it is complete. Cleaning the parts would trim those spaces.
    for (const AnyType &entry : credit)
        text += CreditedName(entry.AsObject(), member) + entry.AsObject().Get(L"joinphrase").AsString();
    return CleanText(text);
}

const Array &CreditOf(const Object &owner)
{
    return owner.Get(L"artist-credit").AsArray();
}

// MusicBrainz returns genres in lower case.
XStr Capitalize(XStr text)
{
    for (size_t i = 0; i < text.Text().size(); ++i)
        if (i == 0 || text[i - 1] == L' ' || text[i - 1] == L'-')
            text[i] = ToCapital(text[i]);
    return text;
}

XStr MostVotedGenre(const Object &release)
{
    std::map<XStr, int64_t> votes;
    XStr best;
    for (const Object *owner : {&release, &release.Get(L"release-group").AsObject()}) {
        for (const AnyType &genre : owner->Get(L"genres").AsArray()) {
            const XStr name = TextOf(genre.AsObject(), L"name");
            // Votes of the release and its group are added up. With rock 2 and pop 2 in the
            // release, rock leads because it came first; pop 3 in the group makes 5, and pop takes
            // over.
            votes[name] += NumberOf(genre.AsObject(), L"count");
            if (best.IsEmpty() || votes[name] > votes[best])
                best = name;
        }
    }
    return Capitalize(best);
}

const Object &LabelInfoOf(const Object &release)
{
    return release.Get(L"label-info").AsArray().At(0).AsObject();
}

XStr LabelOf(const Object &release)
{
    return TextOf(LabelInfoOf(release).Get(L"label").AsObject(), L"name");
}

XStr DiscogsIdOf(const Object &release)
{
    for (const AnyType &relation : release.Get(L"relations").AsArray()) {
        if (TextOf(relation.AsObject(), L"type") != L"discogs")
            continue;
        XStr site, rest;
        // A link to anything but a release yields no positive number and is passed over.
        // Converting to a number and back also removes a title after the id.
        TextOf(relation.AsObject().Get(L"url").AsObject(), L"resource").SplitAt(L"/release/", site, rest);
        if (rest.ToInt64() > 0)
            return XStr::FromInt64(rest.ToInt64());
    }
    return {};
}

int LengthOf(const Object &track)
{
    const int own = NumberOf(track, L"length");
    return own > 0 ? own : NumberOf(track.Get(L"recording").AsObject(), L"length");
}

const Array &CreditOfTrack(const Object &track, const Object &release)
{
    const Object &recording = track.Get(L"recording").AsObject();
    return CreditOf(CreditOf(track).Count() ? track : CreditOf(recording).Count() ? recording : release);
}

XStr TitleOf(const Object &track)
{
    const XStr title = TextOf(track, L"title");
    return title.IsEmpty() ? TextOf(track.Get(L"recording").AsObject(), L"title") : title;
}

NTag TrackFields(const Object &track, const Object &release)
{
    const Object &recording = track.Get(L"recording").AsObject();
    const Array &credit = CreditOfTrack(track, release);
    NTag tag;
    AddField(tag, L"Title", TitleOf(track));
    AddField(tag, L"Artist", JoinCredit(credit));
    AddField(tag, L"Artist Sort", JoinCredit(credit, L"sort-name"));
    AddField(tag, L"ISRC", recording.Get(L"isrcs").AsArray().At(0).AsString());
    return tag;
}

NTag AlbumFields(const Object &release, int medium)
{
    NTag tag;
    AddField(tag, L"Album", TextOf(release, L"title"));
    AddField(tag, L"Album Artist", JoinCredit(CreditOf(release)));
    AddField(tag, L"Album Artist Sort", JoinCredit(CreditOf(release), L"sort-name"));
    AddField(tag, L"Year", YearOf(TextOf(release, L"date")));
    AddField(tag, L"Genre", MostVotedGenre(release));
    // The total is never below the position: position 3 with two listed media gives "3/3".
    AddField(
        tag, L"Disc",
        XStr::Printf(L"%d/%d", medium, std::max<size_t>(medium, release.Get(L"media").AsArray().Count())));
    AddField(tag, L"Label", LabelOf(release));
    AddField(tag, L"Catalog #", TextOf(LabelInfoOf(release), L"catalog-number"));
    AddField(tag, L"UPC", TextOf(release, L"barcode"));
    AddField(tag, L"MBID", TextOf(release, L"id"));
    return tag;
}

// Returns the indexes in DiscRecord::Tracks of the tracks of a medium, or nothing if their number differs. A
// medium may include a data track before the audio.
std::vector<size_t> TrackIndexes(const DiscRecord &disc, size_t trackCount)
{
    std::vector<size_t> indexes = disc.AudioTracks();
    // With a data track at index 0 and audio at 1 to 10, a medium of 11 tracks gets the indexes 0
    // to 10, and one of 10 tracks gets 1 to 10. One of 12 does not fit.
    if (trackCount == indexes.size() + 1 && !indexes.empty() && indexes[0] > 0 &&
        disc.Tracks[indexes[0] - 1].IsData)
        indexes.insert(indexes.begin(), indexes[0] - 1);
    return trackCount == indexes.size() ? indexes : std::vector<size_t>();
}

// A medium with as many tracks as the disc.
struct Medium {
    const Object *Owner;
    const Object *Content;
    int Position;
    // Entry i is the place in DiscRecord::Tracks of the medium's track i, counted from 0.
    // AddFittingMedia adds no medium for which this is empty.
    std::vector<size_t> Indexes;

    const Object &Track(size_t index) const
    {
        return Content->Get(L"tracks").AsArray().At(static_cast<int64_t>(index)).AsObject();
    }
};

void AddFittingMedia(std::vector<Medium> &media, const DiscRecord &disc, const Object &release)
{
    int position = 0;
    for (const AnyType &entry : release.Get(L"media").AsArray()) {
        const Object &medium = entry.AsObject();
        // A missing position is replaced by counting on, and positions always rise: 1, none, 2
        // becomes 1, 2, 3.
        position = std::max(NumberOf(medium, L"position"), position + 1);
        if (auto indexes = TrackIndexes(disc, medium.Get(L"tracks").AsArray().Count()); !indexes.empty())
            media.push_back({&release, &medium, position, std::move(indexes)});
    }
}

bool HasDiscId(const Medium &medium, const XStr &discId)
{
    return std::ranges::any_of(medium.Content->Get(L"discs").AsArray(), [&](const AnyType &known) {
        return known.AsObject().Get(L"id").AsString() == discId;
    });
}

// Returns -1 if the medium has the id of the disc, otherwise the sum of the differences in track length in
// milliseconds. Returns nothing if the length of a track differs by more than five seconds.
std::optional<int64_t> Distance(const Medium &medium, const DiscRecord &disc, const XStr &discId)
{
    if (HasDiscId(medium, discId))
        return -1;
    int64_t sum = 0;
    for (size_t i = 0; i < medium.Indexes.size(); ++i) {
        if (disc.Tracks[medium.Indexes[i]].IsData)
            continue;
        const int64_t length = disc.MillisecondsOf(medium.Indexes[i]);
        // A track without a known length counts as 0 ms, so the difference is its whole length and
        // rules the medium out if that exceeds the tolerance.
        const int64_t difference = std::abs(length - LengthOf(medium.Track(i)));
        if (difference > TrackLengthToleranceMs)
            return std::nullopt;
        sum += difference;
    }
    return sum;
}

XStr WithoutLeadingZeros(const XStr &code)
{
    // Makes the UPC and EAN forms of a code equal: "012345678905" and "0012345678905" both become
    // "12345678905". If there are only zeros, the search gives npos, min turns it into the size,
    // and the result is empty.
    return code.Text().substr(std::min(code.Text().find_first_not_of(L'0'), code.Text().size()));
}

// Some titles may be spelled differently, but those of other songs and translated ones all differ.
bool HaveSimilarTitles(const Medium &a, const Medium &b)
{
    const size_t count = std::min(a.Indexes.size(), b.Indexes.size());
    size_t same = 0;
    for (size_t index = 0; index < count; ++index)
        same += TitleOf(a.Track(index)).Equals(TitleOf(b.Track(index)), true);
    // Half is enough: 5 of 10 titles, or 3 of 5.
    return 2 * same >= count;
}

// Chooses the nearest medium or an equivalent one. Many discs were also sold in a box, and most people have
// the album itself. The lengths of other pressings differ by fractions of a second, which don't tell them
// apart.
const Medium *ClosestMedium(const std::vector<Medium> &media, const DiscRecord &disc)
{
    const XStr discId = ComputeMusicBrainzDiscId(disc.TOCs), barCode = WithoutLeadingZeros(disc.UPC);
    std::vector<std::pair<int64_t, const Medium *>> found;
    for (const Medium &medium : media)
        if (const std::optional<int64_t> distance = Distance(medium, disc, discId))
            found.emplace_back(*distance, &medium);
    if (found.empty())
        return nullptr;
    const auto [shortest, nearest] =
        *std::ranges::min_element(found, {}, [](const auto &match) { return match.first; });
    // A remaster differs more, and often in its name.
    constexpr int64_t tolerancePerTrackMs = 500;
    // After a match by disc id, only such matches stay. Otherwise, a shortest sum of 800 ms with
    // 12 tracks allows up to 800 + 12 * 500 = 6800 ms.
    const int64_t longest =
        shortest < 0 ? shortest
                     : shortest + tolerancePerTrackMs * static_cast<int64_t>(nearest->Indexes.size());
    std::erase_if(found, [&](const auto &match) {
        // Media at the shortest distance stay whatever their titles are, so the list cannot become
        // empty. If several have the disc id, this also keeps translated editions, which are left
        // to the ranking.
        return match.first > longest ||
               (match.first != shortest && !HaveSimilarTitles(*match.second, *nearest));
    });
    // Smaller is better, and false sorts before true: first the bar code of the disc, then titles
    // that more candidates share, fewer media, a front cover, and last the distance. Among three
    // candidates, two with the same titles count one other each, and a translated one counts two.
    const auto rank = [&](const auto &match) {
        const Object &release = *match.second->Owner;
        const bool sameCode =
            !barCode.IsEmpty() && WithoutLeadingZeros(TextOf(release, L"barcode")) == barCode;
        const bool hasCover = release.Get(L"cover-art-archive").AsObject().Get(L"front").AsBoolean();
        // Some editions have translated titles.
        const auto others = std::ranges::count_if(
            found, [&](const auto &other) { return !HaveSimilarTitles(*match.second, *other.second); });
        return std::tuple(!sameCode, others, release.Get(L"media").AsArray().Count(), !hasCover, match.first);
    };
    return std::ranges::min_element(found, {}, rank)->second;
}

Release ReadRelease(const Medium &medium, const DiscRecord &disc)
{
    const Object &source = *medium.Owner;
    Release release{TextOf(source, L"id"),
                    TrackTags(disc.Tracks.size()),
                    {},
                    std::vector<int>(disc.Tracks.size()),
                    medium.Position,
                    source.Get(L"cover-art-archive").AsObject().Get(L"front").AsBoolean(),
                    DiscogsIdOf(source)};
    const auto addArtists = [&](const Array &credit) {
        for (const AnyType &entry : credit)
            release.ArtistNames.Add(CleanText(CreditedName(entry.AsObject())));
    };
    addArtists(CreditOf(source));
    const auto readTrack = [&](size_t index, const Object &track) {
        // Replaces the whole tag, so the album fields must be added after the tracks are read.
        release.Tracks[index] = TrackFields(track, source);
        release.LengthsMs[index] = LengthOf(track);
        addArtists(CreditOfTrack(track, source));
    };
    for (size_t i = 0; i < medium.Indexes.size(); ++i)
        readTrack(medium.Indexes[i], medium.Track(i));
    // Track 0 is audio before track 1. MusicBrainz gives it as the pregap, outside the list of
    // tracks.
    if (disc.Tracks.front().Number == 0)
        readTrack(0, medium.Content->Get(L"pregap").AsObject());
    AddAlbumFields(release.Tracks, AlbumFields(source, medium.Position));
    return release;
}

Object DownloadRelease(const XStr &id)
{
    return QueryMusicBrainz("release/" + EscapeURLPart(id) + "?" + Includes);
}

// Returns the releases with the id of the disc, or those of similar discs if there are none.
Object QueryDisc(const DiscRecord &disc)
{
    const DiscOffsets offsets = MusicBrainzOffsets(disc.TOCs);
    // The order is first track, last track, lead-out, then each offset: 10 tracks from number 1
    // begin with "1+10+". Similar discs are found by these values.
    XStr toc = XStr::Printf(L"%d+%d+%u", offsets.FirstTrack, offsets.FirstTrack + offsets.Tracks.size() - 1,
                            offsets.LeadOut);
    for (const uint32_t offset : offsets.Tracks)
        toc += XStr::Printf(L"+%u", offset);
    return QueryMusicBrainz("discid/" + ComputeMusicBrainzDiscId(disc.TOCs).ToUTF8() +
                            "?toc=" + toc.ToUTF8() + "&cdstubs=no&" + Includes);
}

// `found` must outlive the media.
std::vector<Medium> FittingMedia(const DiscRecord &disc, const Object &found)
{
    std::vector<Medium> media;
    for (const AnyType &release : found.Get(L"releases").AsArray())
        AddFittingMedia(media, disc, release.AsObject());
    return media;
}

ReleaseMatch ReadMatch(const Object &release, const Object &medium, int position)
{
    return {TextOf(release, L"id"),
            JoinCredit(CreditOf(release)),
            TextOf(release, L"title"),
            TextOf(release, L"date"),
            TextOf(release, L"country"),
            LabelOf(release),
            TextOf(medium, L"format"),
            position,
            static_cast<int>(release.Get(L"media").AsArray().Count()),
            NumberOf(medium, L"track-count")};
}

std::vector<ReleaseMatch> Search(const XStr &query)
{
    const Object response = QueryMusicBrainz("release?fmt=json&limit=25&query=" + EscapeURLPart(query));
    std::vector<ReleaseMatch> matches;
    for (const AnyType &entry : response.Get(L"releases").AsArray()) {
        const Object &release = entry.AsObject();
        int position = 0;
        for (const AnyType &medium : release.Get(L"media").AsArray()) {
            constexpr size_t maxMatches = 5000;
            ++position;
            // A release without an id could not be downloaded later. The position counts on even
            // when a medium is left out.
            if (!TextOf(release, L"id").IsEmpty() && matches.size() < maxMatches)
                matches.push_back(ReadMatch(release, medium.AsObject(), position));
        }
    }
    return matches;
}

}   // namespace

std::optional<Release> FindReleaseOfDisc(const DiscRecord &disc)
{
    const Object found = QueryDisc(disc);
    const std::vector<Medium> media = FittingMedia(disc, found);
    const Medium *closest = ClosestMedium(media, disc);
    return closest ? std::optional(ReadRelease(*closest, disc)) : std::nullopt;
}

std::vector<ReleaseMatch> FindEditionsOfDisc(const DiscRecord &disc)
{
    const Object found = QueryDisc(disc);
    const XStr discId = ComputeMusicBrainzDiscId(disc.TOCs);
    std::vector<ReleaseMatch> editions;
    // The query can return similar discs instead, which are filtered out here, so the result is
    // empty if the id is unknown.
    for (const Medium &medium : FittingMedia(disc, found))
        if (HasDiscId(medium, discId))
            editions.push_back(ReadMatch(*medium.Owner, *medium.Content, medium.Position));
    return editions;
}

std::optional<Release> FindReleaseByBarCode(const DiscRecord &disc, const XStr &barCode)
{
    // A UPC has twelve digits. Discs store it as an EAN, which has a leading zero,
    // so both forms are searched.
    XStr code;
    for (const wchar_t c : barCode)
        if (c >= L'0' && c <= L'9')
            code += c;
    // Returns before any request if the code has no digits other than zeros, as it would identify
    // nothing.
    if (WithoutLeadingZeros(code).IsEmpty())
        return std::nullopt;
    // "0012345678905" has 13 digits and is also searched as "012345678905"; that one, with 12, is
    // also searched with a further zero in front.
    const XStr other = code.Length() > 12 && code[0] == L'0' ? code.Mid(2) : L"0" + code;
    const std::vector<ReleaseMatch> matches = Search(L"barcode:" + code + L" OR barcode:" + other);
    // At this point only track counts are compared, so the first release with a fitting medium is
    // taken and then downloaded for its titles and lengths.
    const auto match = std::ranges::find_if(
        matches, [&](const ReleaseMatch &candidate) { return HasTrackCountOf(disc, candidate.TrackCount); });
    if (match == matches.end())
        return std::nullopt;

    const Object release = DownloadRelease(match->Id);
    // If just one medium fits by its number of tracks, its lengths are not checked. With several,
    // ClosestMedium can still reject all of them.
    std::vector<Medium> media;
    AddFittingMedia(media, disc, release);
    // The bar code identifies the release. In a set, the disc is identified by its track lengths.
    const Medium *medium = media.size() == 1 ? &media.front() : ClosestMedium(media, disc);
    return medium ? std::optional(ReadRelease(*medium, disc)) : std::nullopt;
}

std::vector<ReleaseMatch> SearchReleases(const XStr &artist, const XStr &album)
{
    XStrList terms;
    for (const auto &[field, text] :
         {std::pair(L"artist", CleanText(artist)), {L"release", CleanText(album)}})
        if (!text.IsEmpty())
            terms.Add(SearchPhrase(field, text));
    // An empty field is left out of the query; with both empty, nothing is sent.
    return terms.IsEmpty() ? std::vector<ReleaseMatch>() : Search(terms.Join(L" AND "));
}

bool HasTrackCountOf(const DiscRecord &disc, int trackCount)
{
    // Uses the rule of TrackIndexes, so a medium with a data track before the audio fits as well,
    // and a count of 0 never does.
    return !TrackIndexes(disc, static_cast<size_t>(trackCount)).empty();
}

std::vector<Release> FetchMedia(const DiscRecord &disc, const XStr &releaseId)
{
    const Object release = DownloadRelease(releaseId);
    std::vector<Medium> media;
    AddFittingMedia(media, disc, release);
    std::vector<Release> read;
    // Lengths are not compared here, so a set can give several results, in the order of its media.
    for (const Medium &medium : media)
        read.push_back(ReadRelease(medium, disc));
    return read;
}

XStr SearchPhrase(const wchar_t *field, const XStr &text)
{
    // Escaping keeps a quote in the text from ending the phrase.
    return XStr(field) + L":\"" + EscapeQuoted(text) + L"\"";
}
