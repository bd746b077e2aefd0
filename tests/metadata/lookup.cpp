/*
 * Tests lookups of disc metadata, and the searches for releases, covers and suggestions, against a
 * local server that answers by the start of the requested path. A test usually sets replies, calls
 * Lookup and reads the merged tags with Field. Since disc and metadata persist between calls,
 * setting metadata to {} stands for inserting the disc anew, and SaveCachedMetadata decides what
 * such a disc finds in the cache. The default disc has tracks of 15000, 15000 and 18000 sectors,
 * which are 200, 200 and 240 seconds at 75 per second. Replies must have similar lengths to match.
 */
#include "artwork/tag_artwork.h"
#include "core/text/web_text.h"
#include "core/threads/threads.h"
#include "core/threads/waits.h"
#include "metadata/cache.h"
#include "metadata/covers.h"
#include "metadata/disc_ids.h"
#include "metadata/fixture.h"
#include "metadata/providers/musicbrainz.h"
#include "metadata/suggestions.h"
#include "metadata/web_service.h"
#include "tags/artwork.h"

using namespace std::literals;
using testing::HasSubstr;

namespace
{

const std::string CDDB = "/~cddb/cddb.cgi?cmd=cddb+";

// Builds the answer to a CDDB read request. The offsets are the addresses of the default disc plus
// 150, and its length is 48150 / 75 = 642 seconds. Another second offset makes the entry one of a
// different disc.
std::string Xmcd(const std::string &fields, int secondOffset = 15150)
{
    return "210 rock x\r\n# xmcd\r\n# Track frame offsets:\r\n#\t150\r\n#\t" + std::to_string(secondOffset) +
           "\r\n#\t30150\r\n#\r\n# Disc length: 642\r\n" + fields + ".\r\n";
}

std::string Releases(const std::string &releases)
{
    return R"({"releases":[)" + releases + "]}";
}

// Keeps zero bytes, because the string is built from a range and not from a C string.
std::string Text(const XMem &bytes)
{
    return {bytes.begin(), bytes.end()};
}

class Lookups : public LookupTest
{
protected:
    // A CDDB lookup takes two requests: the query returns a category and an id, and the read
    // request has to repeat both.
    void
    AddFreedbEntry(const std::string &fields =
                       "DTITLE=Ferries / Almanac\nDGENRE=Rock\nTTITLE0=One\nTTITLE1=Two\nTTITLE2=Three\n")
    {
        server.SetReply(CDDB + "query", "200 rock 0a0b0c03 Ferries / Almanac\r\n");
        server.SetReply(CDDB + "read+rock+0a0b0c03&", Xmcd(fields));
    }

    void AddCDText()
    {
        // The first text of each type is for the disc and the others are for the tracks. Only the
        // disc has an artist here.
        disc.CDText = MakeCDText({{0x80, "DISC\0ONE\0TWO\0THREE\0"s}, {0x81, "The Band\0"s}});
        // Tests that want CD-Text only on request must switch it off again after this call.
        clMetaData::SetProviderActive(MetaProvider::CDText, true);
    }
};

}   // namespace

TEST_F(Lookups, FindTitlesAndARedirectedCover)
{
    // The title, artist and id contain characters with a meaning in paths. They must reach the
    // tags unchanged.
    server.AddAlbum(disc, {.Title = "..", .Artist = "AC/DC", .Cover = MakePicture(300, 200), .Id = "a/../b"});
    // This is the path that an id without escaping would lead to, and there the cover would be
    // missing. The request has to contain a%2F%2E%2E%2Fb instead.
    server.SetReply("/release/a/../b/front-1200", HttpReply(404));
    SetInProfile(L"AlbumArtResize", 150);   // only limits what a rip writes
    const MetaLookupResult result = Lookup();
    EXPECT_TRUE(result.Found);
    EXPECT_EQ(result.Failures.Join(L"; "), L"");
    for (const auto &[name, value] : {std::pair(L"Title", L"Song 3"),
                                      {L"Artist", L"AC/DC"},
                                      {L"Album", L".."},
                                      {L"Year", L"2019"},
                                      {L"Genre", L"Folk"},
                                      {L"Disc", L"1/1"}})
        EXPECT_EQ(Field(2, name), value);
    const ArtworkList pictures = artWorkElems(metadata.Tracks[2]);
    ASSERT_EQ(pictures.size(), 1u);
    EXPECT_TRUE(pictures[0].isFrontCover());
    EXPECT_EQ(pictures[0].artworkInfoLines()[0], L"300 x 200");
    EXPECT_EQ(server.Requests("/release/").at(0).Target, "/release/a%2F%2E%2E%2Fb/front-1200");
    EXPECT_THAT(server.Requests()[0].Header("user-agent"),
                testing::MatchesRegex(R"(Vellumsong/[0-9.]+ \( .+@.+ \))"));
}

TEST_F(Lookups, ChooseTheMediumByIdLengthsAndBarCode)
{
    // Makes a release with two media, the first with a single track and the second with three, so
    // a match is disc 2/2. The second track has a length only in its recording, which must serve
    // as a substitute.
    const auto release = [](const std::string &title, int length, const std::string &more = {},
                            const std::string &discs = {}) {
        return R"({"title":")" + title + "\"," + more + R"("media":[{"tracks":[{}]},{"discs":[)" + discs +
               R"(],"tracks":[{"length":200000},{"recording":{"length":200000}},{"length":)" +
               std::to_string(length) + "}]}]}";
    };
    const std::string id = R"({"id":"@"})", code = R"("barcode":"12345",)";
    const std::string cover = R"("cover-art-archive":{"front":true},)";
    std::string box = release("box", 240000, cover);
    // Inserts one more medium, so the box has three.
    box.insert(box.find("[{") + 1, R"({"tracks":[{}]},)");
    // Gives the title "x" to up to count tracks, by default to all three of a release. In the
    // second track the title goes into the recording, where its length is.
    const auto withOtherTitles = [](std::string text, int count = 3) {
        for (size_t at = 0; count > 0 && (at = text.find("{\"length", at)) != text.npos; ++at, --count)
            text.insert(at + 1, R"("title":"x",)");
        return text;
    };
    // Titles shared by several releases win over those of a single one. With equal titles, an
    // excess of 0.8 seconds doesn't make the album lose to a box with more media, but 2.6 seconds
    // do make a remaster lose to the exact release, even with a cover. 6 seconds are too many for
    // any match. A cover or the bar code decides between equals, and the first release wins if
    // nothing does. A known disc id beats even a wrong length and a matching bar code.
    const std::pair<std::string, const wchar_t *> cases[] = {
        {withOtherTitles(release("translated", 240000)) + "," + release("usual", 240000) + "," +
             release("usual", 240000),
         L"usual"},
        {withOtherTitles(release("other", 240800, cover)) + "," + release("exact", 240000), L"exact"},
        {release("remaster", 242600, cover) + "," + release("exact", 240000), L"exact"},
        {box + "," + release("album", 240800), L"album"},
        {box + "," + box + "," + withOtherTitles(release("album", 240000), 1), L"album"},
        {release("bare", 240000) + "," + release("covered", 240000, cover), L"covered"},
        {release("far", 246000), L""},
        {release("near", 244000) + "," + release("nearer", 241000), L"nearer"},
        {release("first", 240000) + "," + release("second", 240000), L"first"},
        {release("first", 240000) + "," + release("coded", 240000, code), L"coded"},
        {release("exact", 240000, code) + "," + release("known", 1, "", id), L"known"},
    };
    // The leading zeros must not prevent the match with 12345.
    disc.UPC = L"0012345";
    // Copies the pair, because the mark @ is replaced by the id of the disc, which has to be
    // computed first.
    for (auto [releases, album] : cases) {
        if (const size_t at = releases.find('@'); at != releases.npos)
            releases.replace(at, 1, ComputeMusicBrainzDiscId(disc.TOCs).ToUTF8());
        server.SetReply("/ws/2/discid/", Releases(releases));
        metadata = {};
        Lookup();
        EXPECT_EQ(Field(0, L"Album"), album);
        EXPECT_EQ(Field(0, L"Disc"), *album ? L"2/2" : L"");
    }
}

TEST_F(Lookups, SetCompilationArtistsAndHiddenTrackTitle)
{
    // The fourth address is that of a data track. The audio before it ends 11400 sectors earlier,
    // at 48000, so the third track also lasts 15000 sectors, or 200 seconds. With the hidden track
    // at index 0, the tracks of the answer start at index 1.
    disc = MakeDisc({3000, 18000, 33000, 59400, 70000}, {4}, true);
    // Control characters become spaces and half a surrogate pair becomes U+FFFD. If a title is
    // null, that of the recording is used. Values of the wrong type, such as the number 7 as a
    // title, must not spoil the other tracks.
    server.SetReply("/ws/2/discid/",
                    Releases(R"({"title":"Mix","artist-credit":[{"name":"Various Artists"}],"media":[{
        "pregap":{"title":"Secret"},"tracks":[
        {"length":200000,"title":"A\r\tb\udc80","artist-credit":[{"name":"X","joinphrase":" with "},{"name":"Y"}]},
        {"length":200000,"title":null,"recording":{"title":"B","artist-credit":[{"name":"Z"}]}},
        {"length":200000,"title":7,"artist-credit":{}}]}]})"));
    ASSERT_TRUE(Lookup().Found);
    EXPECT_EQ(Field(0, L"Title"), L"Secret");
    EXPECT_EQ(Field(1, L"Title"), L"A  b\uFFFD");
    EXPECT_EQ(Field(1, L"Artist"), L"X with Y");
    EXPECT_EQ(Field(2, L"Title"), L"B");
    EXPECT_EQ(Field(2, L"Artist"), L"Z");
    EXPECT_EQ(Field(3, L"Compilation"), L"1");
}

TEST_F(Lookups, MoveTheArticleWithinTheAlbumArtists)
{
    server.SetReply("/ws/2/discid/",
                    Releases(R"({"title":"Mass","artist-credit":[{"name":"The Singers","joinphrase":"; ",
        "artist":{"sort-name":"Singers, The"}},{"name":"Jan N","artist":{"sort-name":"N, Jan"}}],"media":[{"tracks":[{"length":200000,"artist-credit":[{"name":"X"}]},{"length":200000},
        {"length":240000}]}]})"));
    ASSERT_TRUE(Lookup().Found);
    // Only an article moves behind the name. The second artist keeps the usual order here, and the
    // reversed one goes into the sort field.
    EXPECT_EQ(Field(0, L"Album Artist"), L"Singers, The; Jan N");
    EXPECT_EQ(Field(0, L"Album Artist Sort"), L"Singers, The; N, Jan");
}

TEST_F(Lookups, UseTheCDDBEntryWithMatchingOffsets)
{
    // The id consists of 0c, the sum of the digits of the start times 2, 202 and 402 (2 + 4 + 6 =
    // 12), of 0280, the 640 seconds from the first track to the end, and of 03 for three tracks.
    server.SetReply(CDDB + "query+0c028003+3+150+15150+30150+642&",
                    "211 close\r\njazz 1 A / B\r\na&b 2 C / D\r\n.\r\n");
    // The second track starts at 16000 here instead of 15150, so the next entry must be tried.
    server.SetReply(CDDB + "read+jazz+1&", Xmcd("DTITLE=Wrong / Disc\n", 16000));
    // Repeated DTITLE lines are joined. An escaped backslash before an n stays a backslash, while
    // \n stands for a line break and becomes a space. As the album is by various artists, each
    // track title is split at its first slash.
    server.SetReply(CDDB + "read+a&b+2&", Xmcd("DTITLE=Various / Caf\xE9\nDTITLE= Two\nDYEAR=1999\n"
                                               "TTITLE0=A / B\\\\n\\nC\nTTITLE1=D / E / F\nTTITLE2=G / H\n"));
    ASSERT_TRUE(Lookup().Found);
    EXPECT_EQ(Field(0, L"Album"), L"Café Two");
    EXPECT_EQ(Field(0, L"Title"), L"B\\n C");
    EXPECT_EQ(Field(1, L"Artist"), L"D");
    EXPECT_EQ(Field(1, L"Title"), L"E / F");
    EXPECT_EQ(Field(2, L"Compilation"), L"1");
    // Without the escape, the & in the category would end the parameter.
    EXPECT_THAT(server.Requests(CDDB).back().Target, HasSubstr("+a%26b+2&hello="));

    server.SetReply(CDDB + "query+0c028003+3+150+15150+30150+642&", "500 Unknown application\r\n");
    EXPECT_EQ(Lookup().Failures.Join(L""), L"freedb (archived): 500 Unknown application");
}

TEST_F(Lookups, MergeByPriorityOrByMajority)
{
    server.AddAlbum(disc, {});
    AddFreedbEntry();
    // The heading isn't a track, and position 2-1 belongs to another disc, so three tracks remain
    // for this one.
    server.SetReply("/releases/3", R"j({"title":"almanac ","styles":["Shanty","Drone"],"tracklist":[
        {"type_":"heading","title":"Side"},{"position":"1-1","title":"I"},{"position":"1-2","title":"II"},
        {"position":"1-3","title":"III"},{"position":"2-1","title":"Bonus"}]})j");
    ASSERT_TRUE(Lookup({.Forced = true}).Found);
    // Two of three providers say "Almanac" if case and outer spaces are ignored, so they outvote
    // "Salt Almanac". The track titles differ in all three, so there the provider with the highest
    // priority decides.
    EXPECT_EQ(Field(0, L"Album"), L"almanac");
    EXPECT_EQ(Field(0, L"Title"), L"Song 1");
    EXPECT_EQ(Field(0, L"Style"), L"Shanty\rDrone");
    EXPECT_EQ(metadata.Candidates.DiscogsMeta.at(2).GetValue(L"Title"), L"III");
    EXPECT_EQ(metadata.Source, L"MusicBrainz, Discogs, freedb (archived)");

    // Now the priority alone counts, so the majority for the album has no effect.
    clMetaData::SetIntelligentLookup(false);
    Lookup({.Forced = true});
    EXPECT_EQ(Field(0, L"Album"), L"Salt Almanac");

    // This entry calls the album one of various artists, which must not mark a compilation if a
    // better provider names the artist.
    AddFreedbEntry("DTITLE=Various / Almanac\nTTITLE0=One\nTTITLE1=Two\nTTITLE2=Three\n");
    Lookup({.Forced = true});
    EXPECT_FALSE(metadata.Tracks[0].Contains(L"Compilation")) << "MusicBrainz knows its artist";
}

TEST_F(Lookups, ReturnOtherResultsWhenAProviderFails)
{
    // Announces no length, so the reader can't refuse the body in advance and must stop at its own
    // limit.
    const std::string endless = "HTTP/1.1 200 OK\r\nConnection: close\r\n\r\n";
    const struct {
        HttpServerReply Reply;
        const char *Failure;
        // Only the busy server is asked again, three times in total.
        size_t Requests = 1;
    } cases[] = {
        {HttpReply(503), "MusicBrainz: the server is busy (503)", 3},
        {HttpReply(404), ""},
        {HttpReply(200, R"({"releases":[{"id")"), "MusicBrainz: the answer cannot be read"},
        {HttpReply(200, Releases(LookupServer::ReleaseJSON(MakeDisc({0, 15000, 30000}), {}))), ""},
        {{endless, HttpServerReply::Action::RepeatForever, std::string(65536, ' ')},
         "MusicBrainz: the answer is too large"},
    };
    AddFreedbEntry();
    for (const auto &[reply, failure, requests] : cases) {
        server.SetReply("/ws/2/", reply);
        const size_t before = server.Requests("/ws/2/").size();
        XStr statusText;
        metadata = {};
        // The entry from freedb is found in each case, whatever MusicBrainz answers.
        EXPECT_TRUE(Lookup({}, {.OnStatus = [&](const XStr &text, int) { statusText = text; }}).Found);
        EXPECT_EQ(Field(1, L"Title"), L"Two");
        EXPECT_EQ(statusText.ToUTF8(), failure);
        EXPECT_EQ(server.Requests("/ws/2/").size() - before, requests);
    }
}

TEST_F(Lookups, TimeOutAndFailWithoutANetwork)
{
    AddCDText();
    // The two services fail in different ways: this one accepts the request and stays silent until
    // the time limit, and the other address refuses the connection. CD-Text needs neither.
    server.SetReply("/ws/2/", HttpNoReply());
    XRegistry::SetString(L"127.0.0.1:1", L"CD-CDDBServer2");
    serviceTiming.RequestLimit = 0.2;
    const MetaLookupResult result = Lookup();
    EXPECT_EQ(Field(0, L"Title"), L"ONE");
    EXPECT_EQ(result.Failures.Count(), 2u);
    EXPECT_TRUE(result.Failures.Find(L"MusicBrainz: network timeout"));
    EXPECT_FALSE(metadata.LacksBestTitles);   // it would be said of every disc
}

TEST_F(Lookups, ReplaceNothingIfTheBestProviderFailed)
{
    AddCDText();
    XRegistry::SetString(L"127.0.0.1:1", L"CD-CDDBServer2");
    // MusicBrainz fails either by its answer or because the network is switched off. The forced
    // lookup would replace the typed title otherwise, but now it may only fill the empty second
    // one.
    for (const bool isOnline : {true, false}) {
        XRegistry::SetDWORD(isOnline ? 0 : 1, L"NoInternetForDB");
        server.SetReply("/ws/2/", HttpReply(500));
        metadata.Tracks = {{0, {{L"Title", L"Typed", {}}}}};
        const MetaLookupResult result = Lookup({.Forced = true});
        EXPECT_TRUE(result.Found && result.OnlyFilledGaps && !result.Failures.IsEmpty());
        EXPECT_EQ(Field(0, L"Title"), L"Typed");
        EXPECT_EQ(Field(1, L"Title"), L"TWO");
    }
    // A failure of a provider with less priority makes no difference.
    XRegistry::SetDWORD(0, L"NoInternetForDB");
    server.AddAlbum(disc, {});
    server.SetReply("/ws/2/", HttpReply(404));
    // freedb is still out of reach, but MusicBrainz has priority over it and answers, so the
    // lookup may replace the typed title.
    EXPECT_FALSE(Lookup({.Forced = true}).OnlyFilledGaps);
    EXPECT_EQ(Field(0, L"Title"), L"Song 1");
}

TEST_F(Lookups, KeepReceivedResultsWhenAborted)
{
    AddFreedbEntry();
    server.SetReply("/ws/2/", HttpNoReply());
    XEvent abort;
    ASSERT_TRUE(abort.Open());
    // Called when the first results are there. It waits until the silent request has arrived,
    // since an earlier abort could prevent that request instead of interrupting it.
    const auto abortOnceAsked = [&] {
        while (server.Requests("/ws/2/").empty())
            std::this_thread::yield();
        abort.Set();
    };
    const KL::stopwatch watch;
    const MetaLookupResult result = Lookup({}, {.OnHaveAnyMeta = abortOnceAsked}, &abort);
    EXPECT_EQ(Field(0, L"Title"), L"One");
    // An abort by the user isn't reported as a failure of the provider, but the metadata remembers
    // that better titles are still to come.
    EXPECT_TRUE(result.Failures.IsEmpty());
    EXPECT_TRUE(metadata.LacksBestTitles);
    EXPECT_LT(watch.elapsed(), serviceTiming.RequestLimit) << "The silent request was not aborted";
}

TEST_F(Lookups, KeepOrReplaceExistingValuesAsRequested)
{
    server.AddAlbum(disc, {});
    // "Track 1" is no real title and is replaced in each case. The album artist is the one that
    // will be found, but the artist is not.
    const NTag existing{0,
                        {{L"Title", L"Track 1", {}},
                         {L"Album", L"Mine", {}},
                         {L"Comment", L"Gift", {}},
                         {L"Artist", L"Ann Lee", {}},
                         {L"Artist Sort", L"Lee, Ann", {}},
                         {L"Album Artist", L"Lantern Ferries", {}},
                         {L"Album Artist Sort", L"Ferries", {}},
                         {L"Rating", L"8", {}},
                         {L"_CRC", L"1234", {}},
                         {L"ISRC", L"GB1", {}}}};
    // Without options, existing values win. A forced lookup replaces them, and merging keeps those
    // that have no new value. A sort name is kept only together with its artist: "Lee, Ann" goes
    // when the artist is replaced, but "Ferries" stays, because the album artist is the same.
    const struct {
        MetaLookupSpec Spec;
        const wchar_t *Album, *Comment, *ArtistSort, *AlbumArtistSort;
    } cases[] = {
        {{}, L"Mine", L"Gift", L"Lee, Ann", L"Ferries"},
        {{.Forced = true}, L"Salt Almanac", L"", L"", L""},
        {{.MergeMeta = true, .Forced = true}, L"Salt Almanac", L"Gift", L"", L"Ferries"},
        {{.MergeMeta = true, .PreferExisting = true, .Forced = true},
         L"Mine",
         L"Gift",
         L"Lee, Ann",
         L"Ferries"},
    };
    for (const auto &[spec, album, comment, artistSort, albumArtistSort] : cases) {
        metadata.Tracks = {existing};
        EXPECT_TRUE(Lookup(spec).Found);
        EXPECT_EQ(Field(0, L"Title"), L"Song 1");
        EXPECT_EQ(Field(0, L"Album"), album);
        EXPECT_EQ(Field(0, L"Comment"), comment);
        EXPECT_EQ(Field(0, L"Artist Sort"), artistSort);
        EXPECT_EQ(Field(0, L"Album Artist Sort"), albumArtistSort);
        // Rating, checksum and ISRC survive each case. Joined, they are 8, 1234 and GB1.
        EXPECT_EQ(Field(0, L"Rating") + Field(0, L"_CRC") + Field(0, L"ISRC"), L"81234GB1");
    }

    // No provider knows a disc with such short tracks. Even a forced lookup must then leave the
    // tags alone, without adding the bar code of the disc.
    disc = MakeDisc({0, 100, 200, 300});
    disc.UPC = L"123";
    clMetaData::SetProviderActive(MetaProvider::ISRC, true);
    metadata.Tracks = {existing};
    EXPECT_FALSE(Lookup({.Forced = true}).Found);
    EXPECT_EQ(metadata.Tracks[0].Tags, existing.Tags);
}

// Without a network, the user searches in vain, or types what the sleeve says about the whole disc.
TEST_F(Lookups, CompleteNamesThatWereTypedForADiscWithoutTitles)
{
    server.AddAlbum(disc, {});
    // As long as no track has a title, a name that is part of the found one is completed, such as
    // "almanac" to "Salt Almanac". Another album name stays, but "Various Artists" gives way to
    // the artist. One typed title is enough to keep both names.
    const struct {
        const wchar_t *Album, *Artist, *Title, *FoundAlbum, *FoundArtist;
    } cases[] = {
        {L"almanac", L"ferries", L"", L"Salt Almanac", L"Lantern Ferries"},
        {L"Mine", L"Various Artists", L"", L"Mine", L"Lantern Ferries"},
        {L"Almanac", L"Ferries", L"Typed", L"Almanac", L"Ferries"},
    };
    for (const auto &[album, artist, title, foundAlbum, foundArtist] : cases) {
        metadata = {};
        metadata.Tracks.resize(disc.Tracks.size());
        for (NTag &tag : metadata.Tracks) {
            tag.SetValue(L"Album", album);
            tag.SetValue(L"Artist", artist);
        }
        metadata.Tracks[1].SetValue(L"Title", title);
        EXPECT_TRUE(Lookup().Found);
        EXPECT_EQ(Field(0, L"Album"), foundAlbum);
        EXPECT_EQ(Field(0, L"Artist"), foundArtist);
    }
}

TEST_F(Lookups, DivideTheArtistsOfCDTextAsTypedOnes)
{
    AddCDText();
    // Replaces the texts of AddCDText, whose call is still needed to activate the provider.
    // Several names in one field are separated by \r in the tags.
    disc.CDText = MakeCDText({{0x80, "Mass\0One\0Two\0Three\0"s},
                              {0x81, "Ann; Choir\0Ann\0Choir\0Ann; Choir\0"s},
                              {0x83, "Bach; Busoni\0"s}});
    EXPECT_TRUE(Lookup({.Instant = true}).Found);
    EXPECT_EQ(Field(0, L"Album Artist"), L"Ann\rChoir");
    EXPECT_EQ(Field(0, L"Composer"), L"Bach\rBusoni");
    EXPECT_EQ(Field(2, L"Artist"), L"Ann\rChoir");
}

TEST_F(Lookups, ReplaceCDTextButNotEditedFields)
{
    AddCDText();
    server.AddAlbum(disc, {});
    EXPECT_TRUE(Lookup({.Instant = true}).Found);
    EXPECT_EQ(Field(0, L"Artist"), L"Band, The");
    ASSERT_TRUE(SaveCachedMetadata(disc, metadata));
    // Titles from CD-Text alone don't count as a cached result. An instant lookup reads them from
    // the disc again, and it asks no server.
    EXPECT_FALSE(Lookup({.Instant = true}).WasFromCache);
    EXPECT_TRUE(server.Requests().empty());

    // Now this title differs from the CD-Text. That is how it stays, while the untouched first
    // title is replaced by that of the service.
    metadata.Tracks[1].SetValue(L"Title", L"Typed");
    EXPECT_TRUE(Lookup().Found);
    EXPECT_EQ(Field(0, L"Title"), L"Song 1");
    EXPECT_EQ(Field(0, L"Artist"), L"Lantern Ferries");
    EXPECT_EQ(Field(1, L"Title"), L"Typed");
}

TEST_F(Lookups, ReplaceTitlesOnceTheBestProviderAnswersButNotEditedFields)
{
    AddFreedbEntry();
    // With the best provider down, the titles come from freedb, and the saved entry has to
    // remember that they are provisional.
    server.SetReply("/ws/2/", HttpReply(500));
    EXPECT_TRUE(Lookup().Found);
    EXPECT_EQ(Field(0, L"Genre"), L"Rock");
    ASSERT_TRUE(SaveCachedMetadata(disc, metadata));

    metadata = {};
    EXPECT_TRUE(Lookup({.Instant = true}).WasFromCache);
    metadata.Tracks[1].SetValue(L"Title", L"Typed");
    // The service still fails, so nothing new is found. The cached titles and the mark must stay
    // for the next attempt.
    EXPECT_FALSE(Lookup().Found);
    EXPECT_EQ(Field(0, L"Title"), L"One");
    EXPECT_TRUE(metadata.LacksBestTitles);

    server.AddAlbum(disc, {});
    EXPECT_TRUE(Lookup().Found);
    EXPECT_EQ(Field(0, L"Title"), L"Song 1");
    EXPECT_EQ(Field(0, L"Genre"), L"Folk");
    EXPECT_EQ(Field(1, L"Title"), L"Typed");
    EXPECT_FALSE(metadata.LacksBestTitles || metadata.LacksCover);
}

TEST_F(Lookups, RememberCDTextThatWasRequestedByName)
{
    AddCDText();
    // From here on CD-Text is used only when the lookup names it as the provider.
    clMetaData::SetProviderActive(MetaProvider::CDText, false);
    EXPECT_TRUE(Lookup({.Provider = MetaProvider::CDText, .MergeMeta = true, .Forced = true}).Found);
    ASSERT_TRUE(SaveCachedMetadata(disc, metadata));

    metadata = {};
    EXPECT_TRUE(Lookup({.Instant = true}).WasFromCache);
    EXPECT_EQ(Field(1, L"Title"), L"TWO");
    server.AddAlbum(disc, {});   // the user prefers the titles of the disc
    // The service could answer now, but the user has chosen the titles of the disc, so the cache
    // is used.
    EXPECT_TRUE(Lookup().WasFromCache);
    EXPECT_EQ(Field(1, L"Title"), L"TWO");
}

TEST_F(Lookups, ReplaceCDTextThatWasRequestedWhileAServiceDidNotAnswer)
{
    AddCDText();
    clMetaData::SetProviderActive(MetaProvider::CDText, false);
    server.AddAlbum(disc, {});
    // Runs once for each of the two marks that say an answer of a service is still missing. With
    // either of them, CD-Text that was requested by name is only a stopgap, unlike in the previous
    // test.
    for (const auto lacking : {&DiscMetadata::LacksLookup, &DiscMetadata::LacksBestTitles}) {
        metadata = {};
        metadata.*lacking = true;
        EXPECT_TRUE(Lookup({.Provider = MetaProvider::CDText, .MergeMeta = true, .Forced = true}).Found);
        metadata.Tracks[1].SetValue(L"Title", L"Typed");
        ASSERT_TRUE(SaveCachedMetadata(disc, metadata));

        metadata = {};
        EXPECT_TRUE(Lookup({.Instant = true}).WasFromCache);
        EXPECT_TRUE(metadata.*lacking);
        EXPECT_EQ(Field(0, L"Title"), L"ONE");
        // The mark makes the lookup go past the cache. It replaces the titles from the disc but
        // not the typed one.
        EXPECT_FALSE(Lookup().WasFromCache);
        EXPECT_FALSE(metadata.*lacking);
        EXPECT_EQ(Field(0, L"Title"), L"Song 1");
        EXPECT_EQ(Field(1, L"Title"), L"Typed");
    }
}

TEST_F(Lookups, LeaveOnlyTypedFieldsToAnotherRelease)
{
    server.AddAlbum(disc, {});
    ASSERT_TRUE(Lookup({.Forced = true}).Found);
    ASSERT_NE(Field(0, L"Year"), L"");
    ASSERT_NE(Field(0, L"Label"), L"");
    metadata.Tracks[0].SetValue(L"Label", L"Typed");
    // The chosen release knows nothing but its album. The year of the former release must
    // disappear nevertheless, while the typed label stays.
    TrackTags live(disc.Tracks.size());
    live[0].Add(L"Album", L"Live");
    clMetaData::ApplyChosenRelease(disc, live, {}, {}, {}, metadata);
    EXPECT_EQ(Field(0, L"Album"), L"Live");
    EXPECT_EQ(Field(0, L"Year"), L"");
    EXPECT_EQ(Field(0, L"Label"), L"Typed");
}

// If the disc has another one than it seemed, the user asks a provider that knows it.
TEST_F(Lookups, LeaveNothingOfAnotherReleaseToTheTitlesOfAProvider)
{
    AddCDText();
    server.AddAlbum(disc, {.Cover = MakePicture(40, 40)});
    // In the second round a single title matches the CD-Text apart from its case ("Two" and
    // "TWO"). That is enough to take both for the same release, so the label and the cover stay.
    // Otherwise they are removed, but the typed comment is kept.
    for (const bool isSame : {false, true}) {
        metadata = {};
        ASSERT_TRUE(Lookup({.Forced = true}).Found);
        metadata.Tracks[0].SetValue(L"Comment", L"Gift");
        if (isSame)
            metadata.Tracks[1].SetValue(L"Title", L"Two");
        EXPECT_TRUE(Lookup({.Provider = MetaProvider::CDText, .MergeMeta = true, .Forced = true}).Found);
        EXPECT_EQ(Field(1, L"Title"), L"TWO");
        EXPECT_EQ(Field(0, L"Comment"), L"Gift");
        EXPECT_EQ(Field(0, L"Label").IsEmpty(), !isSame);
        EXPECT_EQ(FindCover(metadata.Tracks[0]) != nullptr, isSame);
    }
}

TEST_F(Lookups, LeaveOnlyTheUsersOwnCoverToAnotherRelease)
{
    const XMem own = MakePicture(50, 50), other = MakePicture(60, 60);
    server.AddAlbum(disc, {.Cover = MakePicture(40, 40)});
    // Tries the four combinations of a cover of the user and one of the chosen release. If neither
    // exists, the cover from the lookup must go as well.
    for (const bool hasOwn : {false, true})
        for (const XMem &cover : {other, XMem()}) {
            metadata = {};
            ASSERT_TRUE(Lookup({.Forced = true}).Found);
            if (hasOwn)
                for (NTag &tag : metadata.Tracks)
                    ReplaceCover(tag, own);
            TrackTags live(disc.Tracks.size());
            live[0].Add(L"Album", L"Live");
            clMetaData::ApplyChosenRelease(disc, live, {}, cover, {}, metadata);
            const STInternalTag *const shown = FindCover(metadata.Tracks[0]);
            // Compares inside EXPECT_TRUE, because EXPECT_EQ would print the bytes of both
            // pictures. No cover counts as an empty one.
            EXPECT_TRUE((shown ? shown->Data : XMem()) == (hasOwn ? own : cover)) << hasOwn << cover.size();
        }
}

TEST_F(Lookups, UseTheCacheTheSecondTime)
{
    server.AddAlbum(disc, {.Cover = MakePicture(40, 40)});
    Lookup();
    metadata.Tracks[1].SetValue(L"Title", L"Typed");
    metadata.Tracks[1].SetValue(L"Rating", L"6");
    metadata.TrackNumberOffset = -1;
    ASSERT_TRUE(SaveCachedMetadata(disc, metadata));
    // Empties metadata while keeping a copy, so what the next lookup returns can't be left over
    // from the first.
    const DiscMetadata saved = std::exchange(metadata, {});
    const size_t requests = server.Requests().size();

    EXPECT_TRUE(Lookup().WasFromCache);
    EXPECT_EQ(server.Requests().size(), requests);
    EXPECT_THAT(metadata.Tracks[1].Tags, testing::UnorderedElementsAreArray(saved.Tracks[1].Tags));
    EXPECT_EQ(metadata.TrackNumberOffset, -1);
    // The entry keeps what the provider said beside the typed title, so the original can still be
    // offered.
    EXPECT_EQ(metadata.Candidates.MusicBrainzMeta.at(1).GetValue(L"Title"), L"Song 2");
    // A forced lookup passes over the cache unless the cache itself is the requested provider.
    EXPECT_FALSE(Lookup({.Forced = true}).WasFromCache);
    EXPECT_TRUE(Lookup({.Provider = MetaProvider::Cache, .Forced = true}).WasFromCache);
}

TEST_F(Lookups, QueryOnlyActiveProvidersAndOnlyIfOnline)
{
    for (const wchar_t *provider : {MetaProvider::MusicBrainz, MetaProvider::Discogs})
        clMetaData::SetProviderActive(provider, false);
    Lookup();
    // freedb is the only service left, so each request must be one to it.
    EXPECT_EQ(server.Requests().size(), server.Requests(CDDB).size());
    XRegistry::SetDWORD(1, L"NoInternetForDB");
    Lookup({.Provider = MetaProvider::MusicBrainz});
    // Still the one request from before: without permission to go online, not even a provider
    // requested by name is asked.
    EXPECT_EQ(server.Requests().size(), 1u);
}

TEST_F(Lookups, FindAReleaseByItsBarCode)
{
    server.AddAlbum(disc, {});
    // The spaces and the hyphen must be removed. As bar codes are stored with or without a leading
    // zero, the query asks for both forms, with 13 and with 12 digits.
    metadata.Tracks = {{0, {{L"UPC", L"0 094639-761821", {}}}}};
    EXPECT_TRUE(Lookup({.Provider = MetaProvider::BarCode, .Forced = true}).Found);
    EXPECT_EQ(Field(2, L"Title"), L"Song 3");
    EXPECT_EQ(
        server.Requests("/ws/2/release?fmt=json&limit=25&query=barcode:0094639761821 OR barcode:094639761821")
            .size(),
        1u);
}

TEST_F(Lookups, LimitTheRateOfSearchesAndEscapeThem)
{
    serviceTiming.MusicBrainzInterval = 0.2;
    const KL::stopwatch watch;
    SearchReleases(L"a\"b\\", L"c&d\r\nX: é");
    SearchReleases(L"a", {});
    // The second search has to wait for the interval, although the first was answered at once.
    EXPECT_GE(watch.elapsed(), 0.2);
    // Quotes and backslashes are escaped for the query language, and line breaks become spaces.
    // Percent encoding comes on top, since a bare & would cut the query short.
    EXPECT_EQ(KL::percentDecode(server.Requests()[0].Target),
              R"(/ws/2/release?fmt=json&limit=25&query=artist:"a\"b\\" AND release:"c&d  X: é")");
    EXPECT_THAT(server.Requests()[0].Target, HasSubstr("c%26d"));
}

TEST_F(Lookups, ReturnOnlyValidCovers)
{
    server.AddAlbum(disc, {.Cover = MakePicture(10, 10)});
    // The search returns addresses of small pictures, and the larger size has to be requested by
    // changing the last part of the address.
    const auto album = [&](const std::string &name) {
        return R"({"collectionName":")" + name + R"(","artworkUrl100":")" +
               server.URL("/" + name + "/100x100bb.jpg") + "\"}";
    };
    server.SetReply("/search?",
                    R"({"results":[)" + album("large") + "," + album("small") + "," + album("broken") + "]}");
    // The widths tell where each picture came from: 20 is the large version, 30 the small one that
    // is used because no large one exists, and 10 the cover of the album added above. The broken
    // file is cut after 60 bytes, so it is reported and not returned.
    server.SetReply("/large/1200x1200bb.jpg", Text(MakePicture(20, 20)));
    server.SetReply("/small/100x100bb.jpg", Text(MakePicture(30, 30)));
    server.SetReply("/broken/", Text(MakePicture(40, 40)).substr(0, 60));
    std::vector<uint32_t> widths;
    const XStrList failures = SearchCovers(L"a", L"b", [&](const FoundCover &cover) {
        widths.push_back(QXArtworkElem::queryImageSizeOfImage(cover.Bytes).width);
    });
    EXPECT_THAT(widths, testing::UnorderedElementsAre(10, 20, 30));
    EXPECT_EQ(failures.Join(L""), L"iTunes: the answer is not a picture");
}

TEST_F(Lookups, SuggestNamesUntilCancelled)
{
    // The second name differs only in case and the third entry has no name, so both are left out.
    server.SetReply("/ws/2/artist?", R"({"artists":[{"name":"Beck"},{"name":"beck"},{},{"name":"Bee"}]})");
    // The typed text may be an artist instead of an album, so the albums of this artist are
    // suggested, too.
    server.SetReply(R"(/ws/2/release?fmt=json&limit=100&query=artist:"Beck")",
                    Releases(R"({"title":"Guero"})"));
    server.SetReply("/ws/2/recording?", HttpNoReply());
    ZKTAutoComplete reader;
    EXPECT_EQ(reader.readSuggestions(L"composer", L"Be").value().Join(L"|"), L"Beck|Bee");
    EXPECT_EQ(reader.readSuggestions(L"album", L"Beck").value().Join(L"|"), L"Guero");
    server.SetReply("/ws/2/artist?", HttpReply(500));
    EXPECT_FALSE(reader.readSuggestions(L"artist", L"Be")) << "an empty list would be remembered";

    KL::thread canceller;
    // Reading blocks on the silent server, so another thread must cancel it, and only after the
    // request has arrived.
    canceller.start([&] {
        while (server.Requests("/ws/2/recording").empty())
            KL::abortableYield();
        reader.cancel();
    });
    EXPECT_FALSE(reader.readSuggestions(L"title", L"Lo"));
    EXPECT_FALSE(reader.readSuggestions(L"artist", L"Be"));
}
