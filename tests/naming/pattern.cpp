/*
 * Checks the naming pattern language from four sides: expanding a pattern with tags, telling
 * whether it needs tags, finding mistakes in it and colouring it for display. Most tests are
 * tables of patterns with expected results, run through one loop that prints the pattern of a
 * failing row. The tag sets come from a small helper, and the nested CD pattern is expanded again
 * and again while tags are added, so the order of its steps matters. No test touches files or
 * settings.
 */
#include "naming/pattern.h"

#include "naming/vocabulary.h"
#include "support/print_text.h"

#include <gtest/gtest.h>

namespace
{

// Adds the pairs in the order given, so that a test can write its whole song as one expression and
// keep it const.
NTag Tags(std::initializer_list<std::pair<const wchar_t *, const wchar_t *>> values)
{
    NTag tags;
    for (const auto &[name, value] : values)
        tags.Add(name, value);
    return tags;
}

}   // namespace

TEST(Pattern, IsExpandedToAName)
{
    // The values hold what could confuse the expansion: commas and brackets as in function calls,
    // slashes as in paths, and \r between several values of one tag. Track and disc carry a total
    // after the slash, so "7/12" must give 07 for [track], 7 for [track_unpad] and 12 for
    // [track_total].
    const NTag song = Tags({{L"artist", L"Earth, Wind [Live]"},
                            {L"title", L"AC/DC"},
                            {L"Track", L"7/12"},
                            {L"disc", L"2/3"},
                            {L"genre", L"Pop\rrock"},
                            {L"composer", L"A\rB"},
                            {L"year", L"1999"},
                            {L"origpath", L"/Music/Rock/"},
                            {L"origfilename", L"a/b"},
                            {L"long", L"one  two; three"},
                            {L"lower", L"smith, john"},
                            {L"source_date", L"2024,3,7,9,5,1,0"}});
    // Expansion here runs with the last argument set to true, which turns a slash inside a tag
    // value into "-", so AC/DC gives AC-DC. Slashes written in the pattern or coming from origpath
    // and origfilename stay, because they separate folders. Unknown or unclosed parts such as
    // [nothing] are copied unchanged, while a known name without a value, such as [mood], gives
    // nothing.
    const struct {
        // Positions count from 1 and include both ends: [GRAB]2,3 of abcd is bc, and an end of 0
        // means up to the last character, so 3,0 gives cd. [SETLEN] takes the length, then the
        // character codes for filling in front and behind: 3,48,0 makes 7 into 007, and 4,0,42
        // makes 12 into 12**. Text that is too long is cut, as 12345 to 12.
        const wchar_t *Pattern, *Name;
    } cases[] = {
        {L"A\\B", L"A/B"},
        {L"[artist]", L"Earth, Wind [Live]"},
        {L"[Artist]", L"Earth, Wind [Live]"},
        {L"[UPPER][artist][]", L"EARTH, WIND [LIVE]"},
        {L"[upper]x[]", L"X"},
        {L"[LOWER][UPPER]a[]B[]", L"ab"},
        {L"[title]", L"AC-DC"},
        {L"[origpath][origfilename]", L"/Music/Rock/a/b"},
        {L"[track]|[track_unpad]|[track_total]|[disc]|[disc_total]", L"07|7|12|2|3"},
        {L"[tag]composer[]", L"A"},
        {L"[multitag]composer[]", L"A; B"},
        {L"[tags]composer,_COMMA_ []", L"A, B"},
        {L"[tags]composer[]", L""},
        {L"[tag]artist", L"[tag]artist"},
        {L"[nothing] [title", L"[nothing] [title"},
        {L"[mood]", L""},

        {L"[RIGHT]3,[artist][]", L"ve]"},
        {L"[RIGHT]0,abc[][RIGHT]9,abc[]", L"abc"},
        {L"[GRAB]2,3,abcd[] [GRAB]3,0,abcd[] [GRAB]0,3,abcd[] [GRAB]3,2,abcd[]", L"bc cd  "},
        {L"[DEL]2,3,abcd[] [DEL]3,0,abcd[] [DEL]0,3,abcd[] [DEL]9,9,abcd[]", L"ad ab abcd abcd"},
        {L"<[TRIM]  a b  []>", L"<a b>"},
        {L"[SETLEN]3,48,0,[track_unpad][]", L"007"},
        {L"<[SETLEN]3,0,0,5[]>", L"<5  >"},
        {L"[SETLEN]4,0,42,12[]", L"12**"},
        {L"[SETLEN]2,48,0,12345[]", L"12"},
        {L"[SETLEN]-1,48,0,123[]", L"123"},
        {L"[SETLEN]12,0,0,[artist][]", L"Earth, Wind "},
        {L"[GRAB]1,1,[tag]bracket[][]", L""},
        {L"[MAXLENGTH]6,[artist][],", L"Earth,,"},
        {L"[MAXLENGTH]0,abc[][MAXLENGTH]-1,abc[]", L"abc"},
        {L"[REPLACE]WIND,Fire,[artist][]", L"Earth, Fire [Live]"},
        {L"[REPLACE]<comma_>, &,[artist][]", L"Earth & Wind [Live]"},
        {L"[WORD][tag]lower[],1[]", L"smith"},
        {L"[WORD][tag]long[],2[]|[WORD][tag]long[],0[]|[WORD]a b,2[]", L"one  two|one  two; three|a b"},
        {L"[GROUP]3,The Beatles[] [GROUP]1,abba[] [GROUP]3,  2Pac[] [GROUP]3,[] [GROUP]5,Zappa[]",
         L"s-u a 0-9 @ z-z"},
        {L"[GROUP]3,Édith[] [GROUP]1,Ørsted[] [GROUP]3,Кино[] [GROUP]4,Έλλη[] [GROUP]1,\u6B4C[]",
         L"d-f o й-л ε-θ @"},
        {L"[UPPER]Dvořák, Straße[] [LOWER]КИНО[]", L"DVOŘÁK, STRASSE кино"},
        {L"[SPLIT] ,[artist],2[]", L"Wind"},
        {L"[SPLIT]-,a--c,0[][SPLIT]-,a--c,2[][SPLIT]-,a--c,3[][SPLIT]-,a--c,4[]", L"ac"},

        {L"[IF][year],len=,4,[year],unknown[]", L"1999"},
        {L"[IF][year],len<,4,yes,no[] [IF][year],len>,3,yes,no[] [IF]a,=,A,x_COMMA_y,no[]", L"no yes x,y"},
        {L"[IF]a,like,a,yes,no[]", L"no"},
        {L"[IFEQUALS]genre,Rock,R_COMMA_[]|[IF!EQUALS]genre,Rock,R[]|[IFEQUALS]x,X,same[]", L"R,||same"},
        {L"[IFEQUALS]title,ac/dc,yes[]|[IF][title],=,AC/DC,yes,no[]", L"yes|yes"},
        {L"[IFEQUALS][genre],jazz,J[]|[IF!EQUALS][tag]genre[],jazz,no jazz[]", L"|no jazz"},
        {L"[IFVALUE][album artist],[album artist],[artist][]", L"Earth, Wind [Live]"},
        {L"[IFVALUE][tag]genre[],yes,no[]", L"yes"},
        {L"[IFMULTI]Disc [disc][][IF!MULTI]one[]", L"Disc 2"},
        {L"[IFCOMP]Various[][IF!COMP]One[]", L"One"},

        {L"[TRIMLASTFOLDER]Music/Rock/Album[] [TRIMLASTFOLDER]/Music/[] [TRIMLASTFOLDER]Album/[]",
         L"Music/Rock/ / Album"},
        {L"[TRIMFIRSTFOLDER]Music/Rock/Album[] [TRIMFIRSTFOLDER]/Music/Rock/[] [TRIMFIRSTFOLDER]Album[]",
         L"Rock/Album Music/Rock "},
        {L"[FRONTFOLDER]2[]|[BACKFOLDER]2[]|[FRONTFOLDER]1[]|[BACKFOLDER]1[]|[BACKFOLDER]0[]|[FRONTFOLDER]9["
         L"]",
         L"Music|Rock||||"},
        {L"[SOURCE_DATE]yyyymmdd hh.xx.ss.ms[]", L"20240307 09.05.01.000"},
        {L"[SOURCE_DATE]yy/m/d[]", L"24/3/7"},

        {L"[UPPER]abc", L"[UPPER]abc"},
        {L"[LOWER]X[][UPPER]y", L"[LOWER]X[][UPPER]y"},
    };
    // Printing the pattern tells which row failed, since the loop reports the same source line for
    // all of them.
    for (const auto &[pattern, name] : cases)
        EXPECT_EQ(ExpandNamingPattern(pattern, song, {}, true), name) << XStr(pattern).ToUTF8();
    // Without the last argument the value keeps its slash, so a caller that builds a file name has
    // to ask for the replacement.
    EXPECT_EQ(ExpandNamingPattern(L"[title]", song), L"AC/DC");
}

// The pattern for CD tracks.
TEST(Pattern, NestsFunctions)
{
    // The first folder nests four functions. Of its closing marks, the one after "Artists" ends
    // [IFCOMP], and the three after [artist] end [IF!COMP], [IFVALUE] and [MAXLENGTH] in that
    // order. One mark too few or too many would move the rest of the path into or out of a
    // function.
    constexpr const wchar_t *pattern =
        L"[MAXLENGTH]80,[IFVALUE]album artist,[album artist],[IFCOMP]Various "
        L"Artists[][IF!COMP][artist][][][]/"
        L"[MAXLENGTH]80,[album][][IFMULTI], Disc [disc][]/[MAXLENGTH]80,[track] [artist] - [title][]";
    NTag tags =
        Tags({{L"artist", L"A"}, {L"album", L"B"}, {L"track", L"3/10"}, {L"title", L"T"}, {L"disc", L"1/1"}});
    // Disc 1/1 has a total of one, so [IFMULTI] leaves out the disc part; with 2/3 below it
    // appears.
    EXPECT_EQ(ExpandNamingPattern(pattern, tags), L"A/B/03 A - T");
    tags.SetValue(L"disc", L"2/3");
    EXPECT_EQ(ExpandNamingPattern(pattern, tags), L"A/B, Disc 2/03 A - T");
    // Any later expansion sees the compilation, and its value "yes" reads back as 1.
    tags.Add(L"compilation", L"yes");
    EXPECT_EQ(ExpandNamingPattern(pattern, tags), L"Various Artists/B, Disc 2/03 A - T");
    EXPECT_EQ(ExpandNamingPattern(L"[compilation]", tags), L"1");
    // The album artist wins over the compilation because [IFVALUE] is the outer choice and
    // [IFCOMP] stands in its "no" branch.
    tags.Add(L"album artist", L"V");
    EXPECT_EQ(ExpandNamingPattern(pattern, tags), L"V/B, Disc 2/03 A - T");
}

TEST(Pattern, DoesNotEvaluateValues)
{
    // A title that looks like a pattern. If values were expanded again, it would ask for two
    // billion characters, change the case of a letter and add folders with "/../". The expected
    // text differs just in the slashes, which become "-".
    constexpr const wchar_t *evil = L"[SETLEN]2000000000,65,0,x[],[UPPER]a[]/../<comma_>";
    constexpr const wchar_t *harmless = L"[SETLEN]2000000000,65,0,x[],[UPPER]a[]-..-<comma_>";
    const NTag tags = Tags({{L"title", evil}, {L"[mine]", L"a/b[UPPER]c[]"}});
    // These functions all return their input whole when nothing needs cutting or replacing: the
    // title has no "|" to split at, no "?" to replace and fewer than 999 characters. Its commas
    // must not count as argument separators either, or [IF] would return a piece of it.
    for (const wchar_t *pattern :
         {L"[title]", L"[tag]title[]", L"[multitag]title[]", L"[REPLACE]?,!,[title][]",
          L"[SPLIT]|,[title],1[]", L"[MAXLENGTH]999,[title][]", L"[IF]a,=,a,[title],no[]",
          L"[IFVALUE]title,[title],no[]", L"[WORD][title],9[]", L"[TRIM][RIGHT]999,[SPLIT]|,[title],1[][][]"})
        EXPECT_EQ(ExpandNamingPattern(pattern, tags, {}, true), harmless) << XStr(pattern).ToUTF8();
    // The third argument names extra variables that may be used with their brackets. They are
    // matched without regard to case and inserted as they are, slash included, but still not
    // evaluated. Without that entry the same name stays plain text, although a tag called [mine]
    // exists.
    EXPECT_EQ(ExpandNamingPattern(L"[Mine]", tags, {L"[mine]"}, true), L"a/b[UPPER]c[]");
    EXPECT_EQ(ExpandNamingPattern(L"[mine]", tags, {}, true), L"[mine]");
    // Here the huge length stands in the pattern itself, so it does take effect, but the result is
    // limited instead of using up the memory.
    EXPECT_LE(ExpandNamingPattern(L"[SETLEN]2000000000,65,0,x[]", tags).Length(), 10000);
}

TEST(Pattern, ReportsWhetherItNeedsTags)
{
    // A function around plain text needs no tags: [UPPER]artist[] just gives ARTIST. Source paths,
    // counters and dates do not count as tags either.
    for (const wchar_t *pattern : {L"[origpath]/[origfilename]", L"[UPPER]artist[]", L"[unique] [date]", L""})
        EXPECT_FALSE(NamingPatternUsesTags(pattern)) << XStr(pattern).ToUTF8();
    // Tag names count when they are arguments of a function, whatever the case of its name. The
    // bitrate counts too, although it describes the audio.
    for (const wchar_t *pattern : {L"x[Artist]", L"[multitag]artist[]", L"[album artist sort]/[title sort]",
                                   L"[ifvalue]artist,a,b[]", L"[k_bitrate]"})
        EXPECT_TRUE(NamingPatternUsesTags(pattern)) << XStr(pattern).ToUTF8();
}

TEST(Pattern, MayHoldBracketsThatMeanNothing)
{
    // Text is the first part that means nothing, and Similar is the proposed correction, empty
    // when nothing comes close. A null Text marks a pattern without mistakes, which may still hold
    // stray brackets, such as those given to [SPLIT] as a separator. In [UPPER][LOWER][title][]
    // the single closing mark belongs to [LOWER], so [UPPER] is the one left open.
    const struct {
        const wchar_t *Pattern, *Text, *Similar;
    } cases[] = {
        {L"[artist]/[albumartist]", L"[albumartist]", L"[album artist]"},
        {L"[UPPER][tracknumber][]", L"[tracknumber]", L"[track]"},
        {L"[work] - [movement]", L"[movement]", L"[movement name]"},
        {L"[composr]", L"[composr]", L"[composer]"},
        {L"[MAXLENGHT]80,[title][]", L"[MAXLENGHT]", L"[MAXLENGTH]"},
        {L"[title] [Live]", L"[Live]", L""},
        {L"[track [title]", L"[track", L"[track]"},
        {L"[artist]/[titel - [Live]", L"[titel", L"[title]"},
        {L"[track] - title]", L"title]", L"[title]"},
        {L"[UPPER[title][]", L"[UPPER", L"[UPPER]"},
        {L"[title] [", L"[", L""},
        {L"[UPPER][LOWER][title][]", L"[UPPER]", L""},
        {L"[title][]", L"[]", L""},
        {L"[[Title] (]", nullptr, nullptr},
        {L"[SPLIT] [,[title],1[] [REPLACE],],),[title][]", nullptr, nullptr},
        {L"[tag]mine[][IFVALUE][mine],[ifvalue]mine,a,b[],[]", nullptr, nullptr},
    };
    for (const auto &[pattern, text, similar] : cases) {
        const std::optional<PatternMistake> mistake = FindPatternMistake(pattern);
        // Has to stop the test on a mismatch, because the comparisons below would otherwise use a
        // null text.
        ASSERT_EQ(mistake.has_value(), text != nullptr) << XStr(pattern).ToUTF8();
        if (mistake) {
            EXPECT_EQ(mistake->Text, text);
            EXPECT_EQ(mistake->Similar, similar);
        }
    }
}

TEST(Pattern, IsHighlighted)
{
    // Names take turns between two colours, and black follows after each. They are also rewritten
    // in their usual spelling, so [artist] is shown as [Artist].
    EXPECT_EQ(ColouriseNamingPattern(L"[artist] - [title]"),
              L"_RGB_-RGB-000-000-120[Artist]_RGB_-RGB-000-000-000 - "
              L"_RGB_-RGB-000-120-000[Title]_RGB_-RGB-000-000-000");
    // A closing mark takes the next colour like a name does, and the {_._} in the input does not
    // appear in the output.
    EXPECT_EQ(ColouriseNamingPattern(L"{_._}[ifcomp]x[]"),
              L"_RGB_-RGB-000-000-120[IFCOMP]_RGB_-RGB-000-000-000x"
              L"_RGB_-RGB-000-120-000[]_RGB_-RGB-000-000-000");
}
