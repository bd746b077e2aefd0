/*
 * Runs stored service answers through the lookup, release search, cover search and CD-Text code
 * and compares the results with known values. Most lookup tests build a disc from a named entry of
 * tocs.json with Insert, register replies on the local test server, call Lookup and then read
 * single values with Field. Disc, metadata and server are shared fixture state, so Insert has to
 * come before any change to the disc and before the lookup that uses it.
 */
#include "core/json.h"
#include "metadata/cd_text.h"
#include "metadata/covers.h"
#include "metadata/disc_ids.h"
#include "metadata/fixture.h"
#include "metadata/providers/musicbrainz.h"
#include "support/folders.h"

// Recorded responses of the real services are not part of the project. These tests use them if they exist in
// the folder that VELLUMSONG_RECORDED_LOOKUPS names, or in ../shared/data/lookups.

class Recorded : public LookupTest
{
protected:
    void SetUp() override
    {
        // A folder named by the variable wins even if it holds no recordings; the tests are then
        // skipped without trying the default folder.
        const char *named = getenv("VELLUMSONG_RECORDED_LOOKUPS");
        folder_ = named ? named : SOURCE_FOLDER "/../shared/data/lookups";
        // GTEST_SKIP returns from SetUp, and GoogleTest then doesn't run the test body. Only
        // tocs.json is probed, so a folder that has it must hold the other recordings too.
        if (!std::filesystem::exists(folder_ + "/tocs.json"))
            GTEST_SKIP() << "There are no recorded answers";
        for (const wchar_t *rule : {L"GlossorbNoDetectMultiArtists", L"GlossorbNoReplaceCommaInArtists"})
            SetInProfile(rule, 1);
    }

    std::string File(const std::string &name) const
    {
        const XMem bytes = folder.Read(folder_ + "/" + name);
        return {bytes.begin(), bytes.end()};
    }

    // Also checks the disc ids that the services have published.
    void Insert(const wchar_t *name)
    {
        // Has to outlive toc, which is a reference into this parsed document. The name must exist
        // in tocs.json, because the search result is dereferenced directly.
        const XJSON::AnyType discs = *XJSON::Parse(XStr::FromUTF8(File("tocs.json")));
        const XJSON::Object &toc = std::ranges::find_if(discs.AsArray(), [&](const XJSON::AnyType &entry) {
                                       return entry.AsObject().Get(L"name").AsString() == name;
                                   })->AsObject();
        std::vector<uint32_t> addresses;
        for (const XJSON::AnyType &start : toc.Get(L"starts").AsArray())
            addresses.push_back(static_cast<uint32_t>(start.AsNumber()));
        // The lead-out goes last, as the end of the final track, so n tracks need n + 1 addresses.
        addresses.push_back(static_cast<uint32_t>(toc.Get(L"leadout").AsNumber()));
        // Only the first listed data track is passed on. The last argument is true if the first
        // track starts after address 300, which leaves room for audio before it; a start of
        // exactly 300 still gives false.
        disc = MakeDisc(addresses, {static_cast<int>(toc.Get(L"data_tracks").AsArray().At(0).AsNumber())},
                        addresses[0] > 300);
        // Tests insert discs repeatedly, and fields left from the previous lookup could otherwise
        // satisfy the next expectations.
        metadata = {};
        EXPECT_EQ(ComputeMusicBrainzDiscId(disc.TOCs), toc.Get(L"musicbrainz").AsString());
        // The padding keeps leading zeros, since the id is compared as eight lower-case hex
        // digits.
        EXPECT_EQ(XStr::Printf(L"%08x", ComputeCDDBDiscId(disc.TOCs.CDTocRawLBA)),
                  toc.Get(L"cddb").AsString());
    }

    // Another pressing has an unknown id and slightly different track lengths.
    void MoveLeadOut() { disc.TOCs.CDTocRawLBA.Tracks[disc.TOCs.CDTocRawLBA.LastTrack].Address[3] ^= 1; }

private:
    std::string folder_;
};

TEST_F(Recorded, EnhancedDisc)
{
    // Only the id checks inside Insert matter for this disc; the next call replaces it.
    Insert(L"twenty-two");
    Insert(L"enhanced-ep");
    // The toc lists tracks 1 to 7, the lead-out at 114574 and the first start at 150. The data
    // track is not part of it, so index 6 below is the last audio track and index 7 has no title.
    server.SetReply("/ws/2/discid/BPnh1KU.hea1C.KMYWLGZkHJr0w-?toc=1+7+114574+150+",
                    File("musicbrainz-discid-enhanced.json"));
    ASSERT_TRUE(Lookup().Found);
    EXPECT_EQ(Field(0, L"Title"), L"Miles");
    EXPECT_EQ(Field(0, L"ISRC"), L"CZA230700177");
    EXPECT_EQ(Field(6, L"Artist"), L"Lavagance");
    EXPECT_EQ(Field(6, L"Catalog #"), L"0946 3 97618 2 1");
    EXPECT_EQ(Field(7, L"Title"), L"");
}

TEST_F(Recorded, OneOfSeveralAlbums)
{
    server.SetReply("/ws/2/discid/", File("musicbrainz-toc-several-albums.json"));
    server.SetReply("/~cddb/cddb.cgi?cmd=cddb+query+940aac0d+13+150+15239+", File("cddb-query.txt"));
    server.SetReply("/~cddb/cddb.cgi?cmd=cddb+read+data+940aac0d&", File("cddb-read.txt"));
    for (const bool idIsKnown : {true, false}) {
        Insert(L"several-albums");
        // The change flips the lowest bit of the lead-out address, a shift of one sector. That
        // gives another MusicBrainz id, while the CDDB id counts whole seconds and must stay
        // 940aac0d for the replies above to fit. Its last byte, 0d, is the 13 tracks, so index 12
        // is the last one.
        if (!idIsKnown)
            MoveLeadOut();
        ASSERT_TRUE(Lookup().Found);
        EXPECT_EQ(Field(12, L"Album"), L"The Family Jewels");
        EXPECT_EQ(Field(12, L"Artist"), L"Marina & the Diamonds");
        EXPECT_EQ(Field(12, L"Title"), L"Guilty");
        EXPECT_EQ(Field(12, L"Genre"), L"Pop");
        EXPECT_EQ(metadata.Source, L"MusicBrainz, freedb (archived)");
    }
}

TEST_F(Recorded, SecondDiscOfASet)
{
    server.SetReply("/ws/2/discid/", File("musicbrainz-toc-multi-disc.json"));
    // The same reply serves both passes. Only the bar code differs, and it decides whether the
    // disc counts as the second of two or of three.
    for (const auto &[barCode, position] : {std::pair(L"", L"2/2"), {L"0602537081189", L"2/3"}}) {
        Insert(L"second-disc");
        // Must follow Insert, which replaces the whole disc.
        disc.UPC = barCode;
        ASSERT_TRUE(Lookup().Found);
        EXPECT_EQ(Field(0, L"Disc"), position);
        EXPECT_EQ(Field(0, L"Title"), L"Kingdom of Gold");
        EXPECT_EQ(Field(0, L"Artist Sort"), L"Knopfler, Mark");
    }
    // Starts again from the unchanged disc without the bar code, so that the match has to work
    // with an altered lead-out alone.
    Insert(L"second-disc");
    MoveLeadOut();
    ASSERT_TRUE(Lookup().Found);
    EXPECT_EQ(Field(0, L"Title"), L"Kingdom of Gold");
}

TEST_F(Recorded, HiddenTrack)
{
    // The recorded response does not contain the other tracks.
    std::string medium = File("musicbrainz-medium-hidden-track.json");
    // Puts eight tracks, one titled and seven empty, right after the opening brace of the medium.
    // The trailing comma joins them to the members already there. With a hidden track, index 0 is
    // that track and the first regular one moves to index 1.
    medium.insert(medium.find('{') + 1, R"("tracks":[{"title":"First"},{},{},{},{},{},{},{}],)");
    server.SetReply("/ws/2/discid/", R"({"releases":[{"media":[)" + medium + "]}]}");
    Insert(L"hidden-track");
    ASSERT_TRUE(Lookup().Found);
    EXPECT_EQ(Field(0, L"Title"), L"Sexy DVD");
    EXPECT_EQ(Field(1, L"Title"), L"First");
}

TEST_F(Recorded, CompilationOfDiscogs)
{
    std::vector<uint32_t> addresses;
    // The upper bound is included: 15 addresses, the last being the lead-out, make 14 tracks of
    // 20000 sectors, so index 13 is the last track.
    for (uint32_t i = 0; i <= 14; ++i)
        addresses.push_back(i * 20000);
    disc = MakeDisc(addresses);
    server.AddAlbum(disc, {});
    server.SetReply("/releases/3", File("discogs-release.json"));
    ASSERT_TRUE(Lookup({.Provider = MetaProvider::Discogs}).Found);
    EXPECT_EQ(Field(0, L"Artist"), L"Heiko Laux & Johannes Heil");
    EXPECT_EQ(Field(1, L"Artist"), L"K.A.B.");
    EXPECT_EQ(Field(4, L"Artist"), L"Care Company");
    EXPECT_EQ(Field(13, L"Album Artist"), L"Josh Wink");
    EXPECT_THAT(Field(13, L"Style").ToUTF8(), testing::StartsWith("Techno"));
}

TEST_F(Recorded, Search)
{
    server.SetReply("/ws/2/release?", File("musicbrainz-search.json"));
    const std::vector<ReleaseMatch> matches = SearchReleases(L"Fred Schneider", {});
    ASSERT_EQ(matches.size(), 1u);
    EXPECT_EQ(matches[0].Label, L"Warner Bros. Records");
    EXPECT_EQ(matches[0].TrackCount, 9);
}

TEST_F(Recorded, Covers)
{
    // Turns the host into the first folder of a path on the test server: a link to host/a.jpg is
    // then requested as /host/a.jpg. This keeps the downloads local and explains the host names in
    // the paths below.
    const auto withLocalLinks = [&](const char *name) {
        XStr response = XStr::FromUTF8(File(name));
        response.Replace(L"http://", XStr::FromUTF8(server.URL("/")));
        return response.ToUTF8();
    };
    const auto serve = [&](const std::string &path, uint32_t size) {
        // The callers use different sizes, so a picture credited to the wrong source would fail
        // the comparison.
        const XMem picture = MakePicture(size, size);
        server.SetReply(path, std::string(picture.begin(), picture.end()));
        return picture;
    };
    server.AddAlbum(disc, {});
    server.SetReply("/release/release-1", withLocalLinks("coverart-release.json"));
    server.SetReply("/search?", withLocalLinks("itunes-album.json"));
    // This old entry of the archive has no thumbnail of 1200 pixels.
    const XMem original =
        serve("/coverartarchive.org/release/76df3287-6cda-33eb-8e9a-044b5e15ffdd/829521842.jpg", 10);
    const XMem enlarged =
        serve("/a1627.phobos.apple.com/us/r30/Music/7b/dc/b0/mzi.beujtbms.1200x1200-75.jpg", 20);

    // The map sorts by source and label, so the order in which covers arrive doesn't matter.
    // ElementsAre also fails on a cover with any further label.
    std::map<std::string, XMem> covers;
    const XStrList failures = SearchCovers(L"Burial", L"Untrue", [&](const FoundCover &cover) {
        covers[(cover.Source + L": " + cover.Label).ToUTF8()] = cover.Bytes;
    });
    EXPECT_EQ(failures.Join(L", "), L"");
    EXPECT_THAT(covers, testing::ElementsAre(
                            testing::Pair("Cover Art Archive: Lantern Ferries - Salt Almanac", original),
                            testing::Pair("iTunes: Burial - Untrue", enlarged)));
}

TEST_F(Recorded, CDText)
{
    const auto parse = [&](const char *name) {
        // Four bytes stand in for the header that precedes the CD-Text packs in a drive's
        // response, which the parser expects and the files lack.
        const std::string response = "head" + File(name);
        return ParseCDText(XMem(response.begin(), response.end()));
    };
    auto album = parse("cdtext-album.cdt");
    // Entry 0 describes the album and the tracks follow from 1, so 11 entries mean ten tracks.
    EXPECT_EQ(album.size(), 11u);
    EXPECT_EQ(album[0].Title, L"A Memoir of Free Will");
    EXPECT_EQ(album[1].Title, L"Gone But Not Forgotten");
    EXPECT_EQ(album[10].Artist, L"Krosis");
    auto twoLanguages = parse("cdtext-two-languages.cdt");
    // The second language adds no entries: the album and three tracks make four, and the title
    // comes from one language only.
    EXPECT_EQ(twoLanguages.size(), 4u);
    EXPECT_EQ(twoLanguages[0].Title, L"Joyful Nights");
}
