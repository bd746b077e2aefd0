/*
 * Applies tag rules, given as option text, to small tags and checks what they leave. The table
 * tests send a compact text through Tags, ApplyTagRules and Text, so a row shows the whole tag
 * before and after, including the order and spelling of its names. The picture tests use a scratch
 * folder whose subfolders in and out serve as source and destination. Their tag keeps its state
 * between the calls in one test, so a later call works on what the former one left.
 */
#include "tagging/rules.h"

#include "core/files/files.h"
#include "engine/module_tables.h"
#include "images/image_info.h"
#include "support/print_text.h"
#include "support/scratch_folder.h"

// The engine library requires this function, but the rules use no modules.
const ModuleTables &BuiltInModules()
{
    // A reference to it is returned, so it needs static storage; a plain local would be gone
    // before the caller reads it.
    static constexpr ModuleTables Nothing;
    return Nothing;
}

namespace
{

// "Artist=A\rB|Title=Song"
NTag Tags(const wchar_t *text)
{
    NTag tags;
    for (const XStr &element : XStrList(text, L"|")) {
        // Positions count from 1: for x=a the sign is at 2, so Left(1) gives x and Mid(3) gives a.
        const int64_t equals = element.FindChar(L'=');
        tags.Add(element.Left(equals - 1), element.Mid(equals + 1));
    }
    return tags;
}

XStr Text(const NTag &tags)
{
    XStrList elements;
    for (const STInternalTag &element : tags.Tags)
        elements.Add(element.Name + L"=" + element.Value);
    return elements.Join(L"|");
}

XStr Apply(const wchar_t *before, const wchar_t *options)
{
    NTag tags = Tags(before);
    EXPECT_TRUE(ApplyTagRules(tags, XListElementValue(options), L"/in/03 Kyrie.wav", {}, {}));
    return Text(tags);
}

}   // namespace

// The rules for artists in titles, years and track counts set a field anew, which moves it to the
// end under the rule's own spelling: dropping the count turns track=3 /12|disc=1 into
// disc=1|Track=3. A field that such a rule leaves alone keeps its place and its lower case.
TEST(TagRules, ChangeTexts)
{
    // -charreplacement holds pairs of search text and replacement, where [remove] means an empty
    // one. With the pairs - to : and / to :, a-b/c becomes a:b:c, while gain, track and date keep
    // their signs. Case matters unless [nocase] is given, and a last search text without a partner
    // has no effect.
    const struct {
        // A year is shortened only if it has four digits that aren't all zero: 20010503 and
        // 05/03/2001 give 2001, but 05/03/01 stays. An artist whom the title already credits isn't
        // added again, so A, B and C with Song (feat. B) gain only (feat. C). Eve is still added
        // to Forever, as a part of a word is no credit.
        const wchar_t *Options, *Before, *After;
    } cases[] = {
        {L"", L"Title=Song|Artist=A\rB|Comment=", L"Title=Song|Artist=A\rB|Comment="},

        {L"-charreplacement=\"ft.[nocase]{_RET_}feat.\"", L"title=FT. ft. Ft.", L"title=feat. feat. feat."},
        {L"-charreplacement=\"a{_RET_}[remove]{_RET_}b{_RET_}{_QUTE_}{_RET_}c\"", L"x=abcA|y=a",
         L"x=\"cA|y="},
        {L"-charreplacement=\"(Live){_RET_}[remove]\"",
         L"title=Song (Live)|album=One (Live) Night|artist=A (Live)\rB|composer= C  D",
         L"title=Song|album=One Night|artist=A\rB|composer= C  D"},
        {L"-charreplacement=\"-{_RET_}:{_RET_}/{_RET_}:\"",
         L"replaygain_track_gain=-7.5 dB|track=3/12|Year=2003-05|x=a-b/c",
         L"replaygain_track_gain=-7.5 dB|track=3/12|Year=2003-05|x=a:b:c"},
        {L"-charreplacement=\"2022{_RET_}1972{_RET_}S1Z-{_RET_}S1Z{_RET_}-01-01{_RET_}[remove]\"",
         L"Year=2022-01-01|Original Date=2022|UPC=2022|ISRC=US-S1Z-99-00001|MusicBrainz Album Id=2022-a",
         L"Year=1972|Original Date=1972|UPC=1972|ISRC=US-S1Z99-00001|MusicBrainz Album Id=2022-a"},
        {L"-charreplacement=\"/{_RET_}[remove]{_RET_}2{_RET_}Two{_RET_}3{_RET_}[remove]{_RET_}-{_RET_} \"",
         L"Track=3/12|Disc=2|Year=unknown/2|ISRC=US-S1Z-99-00001|Title=AC/DC 2",
         L"Track=3/12|Disc=2|Year=unknownTwo|ISRC=US-S1Z-99-00001|Title=ACDC Two"},

        {L"-mularttotitle", L"artist=A\r B \rC|title=Song", L"Artist=A|Title=Song (feat. B; C)"},
        {L"-mularttotitle=0", L"artist=A|title=Song", L"artist=A|title=Song"},
        {L"-mulartfromtitle", L"artist=A|title=Song (Feat. B & C) [Live]",
         L"Title=Song [Live]|Artist=A\rB & C"},
        {L"-mulartfromtitle", L"artist=A\rb|title=Song (feat. B)", L"Title=Song|Artist=A\rb"},
        {L"-mularttotitle", L"artist=A\rB\rC|title=Song (feat. B)",
         L"Artist=A|Title=Song (feat. B) (feat. C)"},
        {L"-mularttotitle", L"artist=A\rB\rEve|title=Forever (feat. B)",
         L"Artist=A|Title=Forever (feat. B) (feat. Eve)"},
        {L"-mularttotitle", L"artist=A\rB", L"artist=A\rB"},
        {L"-mularttotitle", L"artist=A\rB\rC|title=Song (feat. B, C)", L"title=Song (feat. B, C)|Artist=A"},
        {L"-mulartfromtitle", L"artist=A|title=Song (feat. B (of C)) (feat. D)",
         L"Title=Song|Artist=A\rB (of C)\rD"},
        {L"-mulartfromtitle", L"title=(ft B) Song (feat. C)", L"Title=Song|Artist=C\rB"},
        {L"-mulartfromtitle", L"artist=A|title=Song (feat. B", L"Title=Song (feat. B|Artist=A"},
        {L"-nomultiart", L"Genre=a\rb|composersort=a\rb|comment=a\rb",
         L"Genre=a; b|composersort=a; b|comment=a\rb"},
        {L"-fromcolonart", L"album artist=a; b|album=a; b", L"album artist=a\rb|album=a; b"},

        {L"-removemonthdayfromyear", L"year=2001-05-03", L"Year=2001"},
        {L"-removemonthdayfromyear", L"year=20010503", L"Year=2001"},
        {L"-removemonthdayfromyear", L"year=0000-01-01", L"year=0000-01-01"},
        {L"-removemonthdayfromyear", L"year=2001", L"year=2001"},
        {L"-removemonthdayfromyear", L"year=05/03/2001", L"Year=2001"},
        {L"-removemonthdayfromyear", L"year=05/03/01", L"year=05/03/01"},
        {L"-droptrackcount -dropdisccount", L"track=3 /12|disc=1", L"disc=1|Track=3"},

        {L"-case=1", L"title=LoUD ČÁST", L"title=loud část"},
        {L"-case=2", L"title=it's é", L"title=IT'S É"},
        {L"-case=3", L"title=don't STOP (live)\rthe b-side", L"title=Don't Stop (Live)\rThe B-Side"},
        {L"-case=3", L"artist=ANTONÍN dvořák|title=группа крови",
         L"artist=Antonín Dvořák|title=Группа Крови"},
        {L"-case=4", L"title=the END of the world\rof it", L"title=The end of the World\rOf it"},
        {L"-case=4", L"title=ça IRA où", L"title=Ça ira où"},
        {L"-case=5", L"title=As It Is", L"title=As It Is"},
        {L"-case=1", L"ISRC=GBAYE|Acoustid Id=aB|WXXX=http://A/B|comment=SEE http://a.b/C NOW",
         L"ISRC=GBAYE|Acoustid Id=aB|WXXX=http://A/B|comment=see http://a.b/C now"},
    };
    for (const auto &[options, before, after] : cases)
        EXPECT_EQ(Apply(before, options), after) << XStr(options).ToUTF8();
}

// -map copies and replaces the target: artist=Band gives Band=A and leaves artist=A. The numbers
// must be consecutive, so -map4 has no effect after the missing -map3. A mapping without a target,
// or from a field that doesn't exist, changes nothing.
TEST(TagRules, CopyDeleteAndAddFields)
{
    // TRACKTOTAL is the part of Track after the slash: with 3/10, adding 12 gives 3/12, deleting
    // leaves 3, and mapping to n copies 10. An added genre Rock; Pop becomes two values, whereas
    // the title A; B stays one text.
    const struct {
        // In the options, _a means the field whose name begins with the fullwidth underscore
        // U+FF3F. A name such as _albumart_1_Media still means that picture, and [Album Artwork]
        // covers the pictures but not _cdtoc.
        const wchar_t *Options, *Before, *After;
    } cases[] = {
        {L"-map0=\"artist=Band\" -map1=x -map2=\"none=title\" -map4=\"artist=other\"",
         L"artist=A|band=B|title=T", L"artist=A|title=T|Band=A"},
        {L"-delsingle0=genre -delsingle1=\"[Album Artwork]\"",
         L"Genre=a|genre=b|title=T|_albumart_1_Media=x|_albumart_12=y|_cdtoc=z|_cdgap=w",
         L"title=T|_cdtoc=z|_cdgap=w"},
        {L"-delsingle0=\"_albumart_1_Media\"", L"_albumart_12=a|_albumart_1_Media=b|_albumart_1_Band=c",
         L"_albumart_12=a|_albumart_1_Band=c"},
        {L"-delexcept0=Title -delexcept1=\"[Album Artwork]\"", L"title=a|x=b|title=c|_albumart_1=d|_cdtoc=e",
         L"title=a|title=c|_albumart_1=d"},
        {L"-delexcept0=title", L"artist=A|_albumart_1=d", L""},
        {L"-delall0", L"artist=A|_cdtoc=x", L""},
        {L"-delsingle0=_a -add0=_b=new", L"\uFF3Fa=x|\uFF3Fb=y|_cdgap=w", L"_cdgap=w|\uFF3Fb=new"},
        {L"-delexcept0=_a", L"\uFF3Fa=x|b=y", L"\uFF3Fa=x"},
        {L"-add0=\"genre=Rock; Pop\" -add1=\"Title=A; B\" -add2=\"comment=\" -add3=\"n=say {qtD}a=b{qtD}\"",
         L"title=x|Comment=y", L"genre=Rock\rPop|Title=A; B|comment=|n=say \"a=b\""},
        {L"-add0=TRACKTOTAL=12", L"track=3/10", L"Track=3/12"},
        {L"-delsingle0=TRACKTOTAL", L"track=3/10", L"Track=3"},
        {L"-map0=\"TRACKTOTAL=n\"", L"track=3/10", L"track=3/10|n=10"},
        {L"-add0=\"Comments=a; b\"", L"", L"Comment=a; b"},
        {L"-add0=\"Label =Firm\" -delsingle0=BPM", L"Label=x|Tempo=120", L"Label=Firm"},
        {L"-add0=\"=x\" -map0=\"title=\"", L"title=a", L"title=a"},
        // The order of the rules is fixed, and doesn't depend on the options.
        {L"-add0=\"title=b\" -map0=\"title=comment\" -case=2", L"title=a", L"comment=A|title=b"},
    };
    // In the last row, the title a is copied to the comment before -add0 sets the title. If adding
    // came first, the comment would be B; if -case=2 came last, the title would be B.
    for (const auto &[options, before, after] : cases)
        EXPECT_EQ(Apply(before, options), after) << XStr(options).ToUTF8();
}

// Later lines see what earlier ones did: Alive contains LIVE, so the comment becomes a = b, which
// meets the condition A = B, and the empty SET then removes the title. An empty value in a
// condition matches a missing field, and a condition without an equals sign isn't met.
TEST(TagRules, FollowConditions)
{
    const struct {
        const wchar_t *Rules, *Before, *After;
    } cases[] = {
        {L"if genre={_RET_}SET genre=Unknown", L"title=T", L"title=T|genre=Unknown"},
        {L"if genre={_RET_}SET genre=Unknown", L"genre=Rock", L"genre=Rock"},
        {L"{_RET_}IF Genre=[anyvalue]{_RET_}set Comment=[UPPER][genre][]!", L"genre=Rock",
         L"genre=Rock|Comment=ROCK!"},
        {L"IFCONTAINS title=LIVE{_RET_}SET comment=a = b{_RET_}if comment=A = B{_RET_}SET title=",
         L"title=Alive", L"comment=a = b"},
        {L"if title=x{_RET_}{_RET_}if title=x{_RET_}SET a=1", L"title=x", L"title=x|a=1"},
        {L"unless title=x{_RET_}SET a=1{_RET_}if title{_RET_}SET a=1{_RET_}if title=x", L"title=x",
         L"title=x"},
        {L"if title=[anyvalue]{_RET_}SET title=[origfilename]", L"title=x", L"title=03 Kyrie"},
    };
    // The quotes keep the rules, with their blanks, in one option. The joined text is a temporary
    // that lives until the comparison ends, so its pointer stays valid inside Apply.
    for (const auto &[rules, before, after] : cases)
        EXPECT_EQ(Apply(before, (L"-rulemap=\"" + XStr(rules) + L"\"").c_str()), after)
            << XStr(rules).ToUTF8();
}

// The songs are only named, not created, because the rules need just their folders and file names.
// GoogleTest builds a new fixture for each test, so neither pictures nor tags carry over.
class TagPictures : public testing::Test
{
protected:
    TagPictures() { folder_.Run("mkdir in out; convert -size 40x20 xc:red in/cover.png"); }

    XStr Path(const char *name) const { return PathFromOS(folder_ / name); }
    // Hides the free Apply and changes tags_ in place. Success is expected even for unusable
    // pictures and failed exports, so tests must look at tags_ or the folder for the outcome.
    void Apply(const wchar_t *options)
    {
        EXPECT_TRUE(
            ApplyTagRules(tags_, XListElementValue(options), Path("in/song.flac"), Path("out/copy.mp3"), {}));
    }

    ScratchFolder folder_;
    NTag tags_;
};

TEST_F(TagPictures, AreReadFromTheSourceFolder)
{
    // secret.png lies above the source folder, where the album ../secret would lead if it were
    // used as a path. AC-DC.png is the name that [artist] yields: the first value, with a dash for
    // the slash.
    folder_.Run("cp in/cover.png in/AC-DC.png; cp in/cover.png in/song.png; echo text >in/notes.txt;"
                "cp in/cover.png secret.png");
    tags_ = Tags(L"artist=AC/DC\rB|album=../secret|_albumart_1_Media=x|_albumart_2_Front Album Cover=y");
    const NTag before = tags_;
    for (const wchar_t *unusable : {L"-importart=missing.png", L"-importart=notes.txt",
                                    L"-importart=[album].png", L"-importart=(none)"}) {
        Apply(unusable);
        EXPECT_EQ(tags_.Tags, before.Tags) << XStr(unusable).ToUTF8();
    }
    for (const wchar_t *name :
         {L"-importart=Cover.PNG", L"-importart=[artist].png", L"-importart=[filename].png"}) {
        // Without this reset, a name that imports nothing would pass with the picture of the round
        // before.
        tags_ = before;
        Apply(name);
        EXPECT_EQ(Text(tags_), Text(before));
        EXPECT_EQ(tags_.FindAlbumArt(2)->Data, folder_.Read("in/cover.png")) << XStr(name).ToUTF8();
    }
}

// While the song has no picture, in/cover.png stands in for the missing Folder.jpg. After that it
// has one, so the second call must not take the blue picture.
TEST_F(TagPictures, MayHaveAnotherNameThanFolderIfTheSongHasNone)
{
    Apply(L"-importart=Folder.jpg");
    ASSERT_TRUE(tags_.FindAlbumArt(1));
    EXPECT_EQ(tags_.FindAlbumArt(1)->Data, folder_.Read("in/cover.png"));
    folder_.Run("convert -size 8x8 xc:blue in/cover.png");
    const NTag before = tags_;
    Apply(L"-importart=Folder.jpg");
    EXPECT_EQ(tags_.Tags, before.Tags);
}

// CD 1 falls back on its parent folder only for a file that it lacks: Cover.png comes from there
// with a width of 40, but disc.png from CD 1 itself with 8. Live isn't taken for a disc, so the
// result is 0.
TEST_F(TagPictures, AreThoseOfTheAlbumIfADiscHasNone)
{
    folder_.Run(
        "mkdir 'in/CD 1' in/Live; convert -size 8x8 xc:blue 'in/CD 1/disc.png'; cp in/cover.png in/disc.png");
    const auto import = [&](const char *song, const wchar_t *options) {
        NTag tags;
        EXPECT_TRUE(ApplyTagRules(tags, XListElementValue(options), Path(song), Path("out/copy.mp3"), {}));
        const STInternalTag *const picture = tags.FindAlbumArt(1);
        return picture ? XImageInfo(picture->Data).Width : 0;
    };
    EXPECT_EQ(import("in/CD 1/song.flac", L"-importart=Cover.png"), 40u);
    EXPECT_EQ(import("in/CD 1/song.flac", L"-importart=disc.png"), 8u);
    EXPECT_EQ(import("in/Live/song.flac", L"-importart=cover.png"), 0u);
}

// Cover is the number of the picture that must receive the import. An existing front cover is
// preferred, then the first picture without a type or with the type Undefined, which becomes the
// Front Album Cover. Otherwise a new picture gets the next number.
TEST_F(TagPictures, ReplaceOnlyTheCover)
{
    const struct {
        const wchar_t *Before, *After;
        int Cover;
    } cases[] = {
        {L"_albumart_1_Back Album Cover=", L"_albumart_1_Back Album Cover=|_albumart_2_Front Album Cover=",
         2},
        {L"_albumart_1=|_albumart_2=", L"_albumart_1_Front Album Cover=|_albumart_2=", 1},
        {L"_albumart_1_Media=|_albumart_2_Undefined<subdesc>x=",
         L"_albumart_1_Media=|_albumart_2_Front Album Cover=", 2},
        {L"_albumart_1=|_albumart_2_front cover=", L"_albumart_1=|_albumart_2_front cover=", 2},
    };
    for (const auto &[before, after, cover] : cases) {
        tags_ = Tags(before);
        Apply(L"-importart=cover.png");
        // The second import must replace the same picture; otherwise the tag would gain another
        // one.
        Apply(L"-importart=cover.png -exportart=folder.png");
        EXPECT_EQ(Text(tags_), after);
        EXPECT_EQ(tags_.FindAlbumArt(cover)->Data, folder_.Read("in/cover.png"));
        // cat joins whatever is in out, so an additional file would also make this fail. rm clears
        // the folder for the next row.
        EXPECT_EQ(folder_.Run("cat out/*; rm out/*"), folder_.Run("cat in/cover.png"));
    }
}

TEST_F(TagPictures, AreConvertedAndShrunk)
{
    // The longer side shrinks from 40 to 10, and the ratio of 2 to 1 leaves a height of 5.
    Apply(L"-importart=cover.png -arttojpg -maxart=10");
    const XImageInfo info(tags_.FindAlbumArt(1)->Data);
    EXPECT_EQ(info.Type, XImageInfo::JPEG);
    EXPECT_EQ(info.Width, 10u);
    EXPECT_EQ(info.Height, 5u);
}

// The smaller estimate wins: -maxart=1000 gives 250'000 bytes, which is less than 2000 * 1024 but
// more than 100 * 1024 = 102'400.
TEST(TagRules, EstimateThePicturesThatTheyLeave)
{
    const auto left = [](const wchar_t *rules) {
        return EstimateArtworkSize(1'000'000, XListElementValue(rules));
    };
    EXPECT_EQ(left(L"-case=1"), 1'000'000);
    EXPECT_EQ(left(L"-maxart=1000 -maxartkb=2000"), 250'000);
    EXPECT_EQ(left(L"-maxart=1000 -maxartkb=100"), 102'400);
    EXPECT_EQ(left(L"-delall0 -delexcept0=Title"), 0);
}

TEST_F(TagPictures, AreExportedToTheDestinationFolder)
{
    tags_ = Tags(L"album=a/b?|artist=|origpath=/tmp/");
    Apply(L"-importart=cover.png -exportart=\"[album] [filename].png\"");
    EXPECT_EQ(folder_.Read("out/a-b\uFF1F copy.png"), folder_.Read("in/cover.png"));
    folder_.Run("convert in/cover.png in/cover.gif");
    // The step to the parent folder becomes _, so the export stays inside out. The .jpg name
    // requires a conversion, since the source is a GIF.
    Apply(L"-importart=cover.gif -exportart=../[origpath]art/folder.jpg");
    EXPECT_EQ(XImageInfo(tags_.FindAlbumArt(1)->Data).Type, XImageInfo::JPEG);
    EXPECT_EQ(folder_.Run("find . -type f | LC_ALL=C sort"),
              "./in/cover.gif\n./in/cover.png\n./out/_/art/folder.jpg\n./out/a-b\uFF1F copy.png\n");
    EXPECT_EQ(XImageInfo(folder_.Read("out/_/art/folder.jpg")).Type, XImageInfo::JPEG);

    // A picture whose name differs only in case is the same one for the user.
    folder_.Run("rm -r out/*; cp in/cover.png out/folder.png");
    Apply(L"-importart=cover.png -exportart=Folder.png");
    EXPECT_EQ(folder_.Run("ls out"), "folder.png\n");
}

TEST_F(TagPictures, AreKeptIfTheExportFails)
{
    folder_.Run("touch out/file");
    // out/file is no folder, so the export can't succeed, and -delall0 must then spare the picture
    // that it would otherwise remove.
    Apply(L"-importart=cover.png -exportart=file/folder.png -delall0");
    EXPECT_TRUE(tags_.FindAlbumArt(1));
    Apply(L"-exportart=folder.png -delall0");
    EXPECT_FALSE(tags_.FindAlbumArt(1));
}
