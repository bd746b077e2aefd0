/*
 * Runs lists of tracks through the tag rules and compares the artist, album and title fields that
 * come out. A rule sees the whole list, so a result can depend on the other tracks. Settings go
 * into the fixture's profile first, then the rules edit the tracks in place. The last test covers
 * ApplyFoundTags, which joins typed tags with found ones and has to choose between two album
 * artists. In expected values, \r separates the artists of one track.
 */
#include "metadata/rules.h"
#include "metadata/fixture.h"
#include "metadata/merge.h"

using Rules = LookupTest;

TEST_F(Rules, CleanUpArtists)
{
    // Three of four tracks with A make 75 percent: "A|B & A|A|C" puts A first on the second track
    // and adds it to the last one. With GlossorbNoArtistsTo70PC the last track stays C, but A
    // still moves to the front. In "A|B & A|C" A has two of three tracks, about 67 percent, so
    // nothing moves.
    const struct {
        const wchar_t *RuleOff, *Before, *After;   // "|" separates tracks
    } cases[] = {
        {L"", L"A, B|C FEAT. D|The E & F|G, The|AC/DC", L"A\rB|C\rD|E, The\rF|G, The|AC/DC"},
        {L"GlossorbNoDetectMultiArtists", L"A, B|C, D & E|F ft. G", L"A\rB|C, D & E|F ft. G"},
        {L"GlossorbNoReplaceTheInArtists", L"The A|B", L"The A|B"},
        {L"", L"A|B & A|A|C", L"A|A\rB|A|A\rC"},
        {L"", L"A|A und B|A|A", L"A|A und B|A|A"},
        {L"GlossorbNoArtistsTo70PC", L"A|B & A|A|C", L"A|A\rB|A|C"},
        {L"", L"A|B & A|C", L"A|B\rA|C"},
        {L"", L"10,000 Maniacs|The The|Tyler, The Creator|A & The Bs",
         L"10,000 Maniacs|The The|Tyler, The Creator|A & The Bs"},
        {L"", L"Simon & Garfunkel|Simon & Garfunkel", L"Simon & Garfunkel|Simon & Garfunkel"},
    };
    for (const auto &[ruleOff, before, after] : cases) {
        TrackTags tracks;
        for (const XStr &artist : XStrList(before, L"|"))
            tracks.emplace_back().Add(L"Artist", artist);
        SetInProfile(ruleOff, 1);
        DoMetaDataRules(tracks, profile);
        // The rows share one profile, so a rule left off here would change the results of later
        // rows.
        SetInProfile(ruleOff, 0);
        XStrList artists;
        for (const NTag &tag : tracks)
            artists.Add(tag.GetValue(L"Artist"));
        EXPECT_EQ(artists.Join(L"|"), after) << XStr(before).ToUTF8();
    }
}

TEST_F(Rules, KeepTheNamesOfBandsWhole)
{
    metadata.Tracks = {
        {0, {{L"Artist", L"Simon & Garfunkel feat. X", {}}, {L"Album Artist", L"Simon & Garfunkel", {}}}},
        {0, {{L"Artist", L"Z, tyler, the creator & Y", {}}, {L"Album Artist", L"Simon & Garfunkel", {}}}}};
    // The third argument lists known names, which must not be split at their own comma. They match
    // in other letter case too, and the tag keeps its spelling. Simon & Garfunkel isn't listed,
    // but stands in the album artist field.
    DoMetaDataRules(metadata.Tracks, profile, {L"Tyler, The Creator", L"Z"});
    EXPECT_EQ(Field(0, L"Artist"), L"Simon & Garfunkel\rX");
    EXPECT_EQ(Field(1, L"Artist"), L"Z\rtyler, the creator\rY");
    EXPECT_EQ(Field(1, L"Album Artist"), L"Simon & Garfunkel");
    metadata.Tracks[0].SetValue(L"Artist", L"X / Dick & His Band");
    DoMetaDataRules(metadata.Tracks, profile, {L"X", L"Dick & His Band"});
    EXPECT_EQ(Field(0, L"Artist"), L"X / Dick & His Band");

    // Where a text has semicolons, the comma in "Beethoven, Ludwig van" and the ampersand in
    // "Smith & Son" belong to the names. The same text in the album artist must stay unsplit.
    for (NTag &tag : metadata.Tracks)
        for (const wchar_t *const field : {L"Artist", L"Album Artist"})
            tag.SetValue(field, L"Beethoven, Ludwig van; Smith & Son; Ann Lee");
    DoMetaDataRules(metadata.Tracks, profile);
    EXPECT_EQ(Field(0, L"Artist"), L"Beethoven, Ludwig van\rSmith & Son\rAnn Lee");
    EXPECT_EQ(Field(0, L"Album Artist"), L"Beethoven, Ludwig van; Smith & Son; Ann Lee");
}

TEST_F(Rules, MoveTheArticleOfTheFirstArtistOnly)
{
    // The known names mark where the first artist ends, so the article lands before "; Jan N".
    // "The Singers Unlimited" merely begins with a known name and must not become "Singers, The
    // Unlimited".
    for (const auto &[before, after] :
         {std::pair(L"The Singers; Jan N", L"Singers, The; Jan N"),
          {L"The Singers", L"Singers, The"},
          {L"The Singers Unlimited", L"Singers Unlimited, The"},
          {L"The Mamas & The Papas", L"Mamas & The Papas, The"},
          {L"The Mamas & The Papas with Jan N", L"Mamas & The Papas, The with Jan N"}}) {
        metadata.Tracks = {{0, {{L"Album Artist", before, {}}}}};
        DoMetaDataRules(metadata.Tracks, profile, {L"The Singers", L"Jan N", L"The Mamas & The Papas", L""});
        EXPECT_EQ(Field(0, L"Album Artist"), after);
    }
}

TEST_F(Rules, MarkACompilationWithoutAlbumArtist)
{
    for (const auto &[artists, isCompilation] :
         {std::pair(L"A|A feat. B", false), {L"A|B", true}, {L"|A", false}}) {
        metadata.Tracks.clear();
        for (const XStr &artist : XStrList(artists, L"|"))
            metadata.Tracks.push_back({0, {{L"Artist", artist, {}}}});
        DoMetaDataRules(metadata.Tracks, profile);
        EXPECT_EQ(metadata.Tracks[1].IsCompilation(), isCompilation) << XStr(artists).ToUTF8();
    }
}

TEST_F(Rules, ReplaceTextsAndAddDiscNumbers)
{
    // The lines come in pairs of search text and replacement. [nocase] lets " (live)" match "
    // (LIVE)", while "Pt." without it leaves "pt." alone. The last line, "odd", has no partner and
    // changes nothing.
    XRegistry::SetString(L" (live)[nocase]\r\n[remove]\r\nPt.\r\nPart\r\nodd", L"GlossorbChrReplacement",
                         SettingsHive, profile.c_str());
    XRegistry::SetString(L"[album], CD[SETLEN]2,48,,[discnum][] / CD[disctotal]", L"GlossorbDiscNumToAlbum1",
                         SettingsHive, profile.c_str());
    // The [b] in the album must come out as text, not be read as a placeholder. Disc 1/1 gets no
    // number.
    for (const auto &[position, album] : {std::pair(L"1/3", L"A/[b], CD01 / CD3"), {L"1/1", L"A/[b]"}}) {
        metadata.Tracks.assign(
            2,
            {0, {{L"Album", L"A/[b]", {}}, {L"Disc", position, {}}, {L"Title", L"Pt. pt. odd (LIVE)", {}}}});
        metadata.Tracks[0].Add(L"Genre", L"Jazz");
        DoMetaDataRules(metadata.Tracks, profile);
        EXPECT_EQ(Field(1, L"Album"), album);
        EXPECT_EQ(Field(1, L"Title"), L"Part pt. odd");
        EXPECT_EQ(Field(1, L"Genre"), L"Jazz");
    }
}

TEST_F(Rules, AddNoDiscNumberThatTheAlbumHas)
{
    XRegistry::SetString(L"[album], Disc [discnum]", L"GlossorbDiscNumToAlbum1", SettingsHive,
                         profile.c_str());
    // "Disc 02", "CD2" and "disk 2" already name disc 2. "Disc 20" is another number, and the CD
    // in "ACDC 2" ends a longer word, so both get ", Disc 2".
    for (const auto &[before, after] : {std::pair(L"Live, Disc 02", L"Live, Disc 02"),
                                        {L"Live (CD2)", L"Live (CD2)"},
                                        {L"Disc 1 & disk 2", L"Disc 1 & disk 2"},
                                        {L"Live, Disc 20", L"Live, Disc 20, Disc 2"},
                                        {L"ACDC 2", L"ACDC 2, Disc 2"}}) {
        metadata.Tracks = {{0, {{L"Album", before, {}}, {L"Disc", L"2/3", {}}}}};
        DoMetaDataRules(metadata.Tracks, profile);
        EXPECT_EQ(Field(0, L"Album"), after);
    }
}

TEST_F(Rules, RemoveTheArtistFromGD3Titles)
{
    // The artist goes once, and only if a slash follows it: "AC/DC /AC/DC/x" keeps its second
    // AC/DC. The slash inside the name is not the separator.
    for (const auto &[before, after] : {std::pair(L"AC/DC / T.N.T.", L"T.N.T."),
                                        {L"AC/DC /AC/DC/x", L"AC/DC/x"},
                                        {L"AC/DC/Jailbreak", L"Jailbreak"},
                                        {L"AC/DC Live / Encore", L"AC/DC Live / Encore"}}) {
        for (const bool isOff : {true, false}) {
            metadata.Tracks = {{0, {{L"Artist", L"AC/DC", {}}, {L"Title", before, {}}}}};
            SetInProfile(L"GlossorbNoGD3RemoveArtistTitle", isOff);
            RemoveArtistsFromGD3Titles(metadata.Tracks, profile);
            EXPECT_EQ(Field(0, L"Title"), isOff ? before : after);
        }
    }
}

// Typed without a network, before the services complete the disc.
TEST(MetadataMerge, KeepsATypedArtistForTheAlbum)
{
    const auto tagsOf = [](const std::initializer_list<const wchar_t *> &artists,
                           const wchar_t *albumArtist) {
        TrackTags tracks;
        for (const wchar_t *const artist : artists) {
            NTag &tag = tracks.emplace_back();
            tag.Add(L"Artist", artist);
            if (albumArtist)
                tag.Add(L"Album Artist", albumArtist);
        }
        return tracks;
    };
    DiscRecord disc;
    disc.Tracks.resize(2);
    const auto albumArtistAfter = [&](TrackTags typed, TrackTags found) {
        ApplyFoundTags(typed, std::move(found), disc, ExistingText::Kept);
        return typed[0].GetValue(L"Album Artist");
    };
    // Both tracks have the same typed artist, so it becomes the album artist in its typed
    // spelling.
    const TrackTags typed = tagsOf({L"The Ferries", L"The Ferries"}, nullptr);
    EXPECT_EQ(albumArtistAfter(typed, tagsOf({L"Ferries, The", L"Ferries, The feat. Ann"}, L"Ferries, The")),
              L"The Ferries");
    EXPECT_EQ(albumArtistAfter(tagsOf({L"Ann", L"Bob"}, nullptr), tagsOf({L"Bob", L"Bob"}, L"Bob")), L"Bob");
    // The mark says that "Feries" was the text of a search, so ExistingText::Kept doesn't protect
    // the misspelling.
    TrackTags searched = tagsOf({L"Feries", L"Feries"}, nullptr);
    for (NTag &tag : searched)
        tag.Add(SearchTextMark(L"Artist"), L"Feries");
    EXPECT_EQ(albumArtistAfter(searched, tagsOf({L"The Ferries", L"The Ferries"}, L"The Ferries")),
              L"The Ferries");

    // In another language than that of the services
    const TrackTags sampler = tagsOf({L"Ann", L"Bob"}, L"Various Artists");
    // With the title "Track 01", or "one" that equals the found "One" apart from case, the typed
    // Diverse moves to the album artist and the track gets Ann. "Other disc" contradicts the found
    // title, so the typed artist stays where it is.
    for (const auto &[title, artist, albumArtist] : {std::tuple(L"Track 01", L"Ann", L"Diverse"),
                                                     {L"one", L"Ann", L"Diverse"},
                                                     {L"Other disc", L"Diverse", L"Various Artists"}}) {
        TrackTags tracks = tagsOf({L"Diverse", L"Diverse"}, nullptr);
        TrackTags found = sampler;
        tracks[0].Add(L"Title", title);
        found[0].Add(L"Title", L"One");
        found[1].Add(L"Title", L"Two");
        ApplyFoundTags(tracks, std::move(found), disc, ExistingText::Kept);
        EXPECT_EQ(tracks[0].GetValue(L"Artist"), artist) << title;
        EXPECT_EQ(tracks[0].GetValue(L"Album Artist"), albumArtist) << title;
    }
}
