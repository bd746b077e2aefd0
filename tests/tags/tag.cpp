/*
 * Tests NTag, the list of named elements that the tag formats read into and write from, together
 * with the rules for dates, track numbers and tempos. Names are compared without regard to case,
 * and a name may occur more than once. Names with a leading underscore are internal, among them
 * the numbered pictures. When two tags of one file are combined by AddReadTag, the fuller of two
 * agreeing values wins. Small helpers build tags from pairs and list the names, so that most
 * checks fit in one line.
 */
#include "tags/tag.h"

#include "core/clock.h"
#include "support/print_text.h"
#include "tags/common_names.h"
#include "tags/dates.h"

#include <gtest/gtest.h>

static NTag Tag(std::initializer_list<std::pair<const wchar_t *, const wchar_t *>> fields)
{
    NTag tag;
    for (const auto &[name, value] : fields)
        tag.Add(name, value);
    return tag;
}

// Lists the names in their stored order, which shows removals, renumbering and order at once.
static XStr Names(const NTag &tag)
{
    XStrList names;
    for (const STInternalTag &element : tag.Tags)
        names.Add(element.Name);
    return names.Join(L",");
}

TEST(NTag, IsStoredAsABlob)
{
    NTag tag = Tag({{L"Artist", L"x"}, {L"\U0001F3B5", L"\U0010FFFD"}});
    tag.AddData(L"Pic", {1, 2, 3});
    XMem blob = tag.ToRaw();
    // The blob starts with 4 bytes, and each element with a size of 4 bytes. Texts are UTF-16 with
    // a final zero: Artist takes (6 + 1) * 2 = 14 bytes and x takes 4. The note is a surrogate
    // pair, so it takes (2 + 1) * 2 = 6. Pic has 8 bytes of name, 2 for its empty value and 3 of
    // data.
    EXPECT_EQ(blob.size(), 4u + (4 + 14 + 4) + (4 + 6 + 6) + (4 + 8 + 2 + 3));
    NTag again;
    again.FromRaw(blob);
    EXPECT_EQ(again.Tags, tag.Tags);

    EXPECT_EQ(NTag().ToRaw(), XMem(4));
    // The first element ends at 4 + 22, and the highest byte of the next size is 3 further on.
    // Reading stops there but keeps what came before.
    blob[4 + 22 + 3] = 0x80;   // the second element has a negative size
    again.FromRaw(blob);
    EXPECT_EQ(Names(again), L"Artist");
    // Each shorter length cuts the blob at another place. There is nothing to compare; the reading
    // itself is the test.
    for (size_t size = 0; size < blob.size(); size++)
        again.FromRaw(blob.data(), size);   // must not read past the end

    // The length is given because the text contains zeros. The size 0x0B counts itself: 4 + 3 for
    // é and its zero + 2 for x and its zero + 2 bytes of data = 11.
    const std::string utf8("\1\0\0\0\x0B\0\0\0\xC3\xA9\0x\0\7\7", 15);
    again.FromRawUTF8(utf8.data(), utf8.size());
    EXPECT_EQ(again.GetValue(L"é"), L"x");
}

TEST(NTag, FindsTheFirstElementWithAName)
{
    NTag tag = Tag({{L"Genre", L"a\rb"}, {L"GENRE", L"c"}, {L"Compilation", L"Yes"}});
    EXPECT_EQ(tag.GetValue(L"genre"), L"a\rb");
    EXPECT_EQ(tag.GetFirstValue(L"genre"), L"a");
    EXPECT_TRUE(tag.IsCompilation());
    // Only the first match gets the new value, and its name keeps its spelling.
    tag.SetValue(L"genre", L"d");
    EXPECT_EQ(Names(tag), L"Genre,GENRE,Compilation");
    // Returns the first value but removes every element of that name, so GENRE goes as well.
    EXPECT_EQ(tag.TakeValue(L"genre"), L"d");
    EXPECT_EQ(Names(tag), L"Compilation");
}

// Songs of one album can come from several programs.
TEST(NTag, KnowsTheDisc)
{
    // A missing or zero number means disc 1. Leading zeros and the total go, so that 02/02 and 2
    // name the same disc; what is not a number stays.
    for (const auto &[value, disc] : std::initializer_list<std::pair<const wchar_t *, const wchar_t *>>{
             {L"", L"1"}, {L"0/2", L"1"}, {L"01", L"1"}, {L"02/02", L"2"}, {L"10", L"10"}, {L"B", L"B"}})
        EXPECT_EQ(Tag({{L"Disc", value}}).DiscNumber(), disc);
}

TEST(NTag, Merges)
{
    const NTag source = Tag({{L"Title", L"new"}, {L"Year", L"1"}, {L"Genre", L"a"}, {L"Genre", L"b"}});
    NTag tag = Tag({{L"TITLE", L"old"}});
    tag.MergeFrom(source, false);
    // Without overwriting, present values stay. The first Genre is added and then counts as
    // present, so b is not taken.
    EXPECT_EQ(tag.Tags, Tag({{L"TITLE", L"old"}, {L"Year", L"1"}, {L"Genre", L"a"}}).Tags);
    tag.MergeFrom(source, true);
    // With overwriting, the name takes the spelling of the source as well, and the last Genre
    // wins.
    EXPECT_EQ(tag.Tags, Tag({{L"Title", L"new"}, {L"Year", L"1"}, {L"Genre", L"b"}}).Tags);
}

TEST(NTag, DistinguishesPictures)
{
    NTag tag;
    // The name of a picture holds its number, its type and, after a marker, its description.
    tag.AddData(L"_albumart_12_Back Album Cover<subdesc>x", {12});
    // The number 1 must not match the beginning of 12.
    EXPECT_EQ(tag.FindAlbumArt(1), nullptr);
    EXPECT_EQ(tag.TakeValue(L"_albumart_1_Front Album Cover"), L"");
    EXPECT_EQ(tag.Tags.size(), 1u);
    XStr type, description;
    EXPECT_TRUE(tag.FindAlbumArt(12, &type, &description));
    EXPECT_EQ(type + L"," + description, L"Back Album Cover,x");
    // With true, the beginning of a name is enough, so the description may be left out.
    EXPECT_TRUE(tag.Find(L"_albumart_12_Back Album Cover", true));

    tag.Tags.clear();
    tag.AddAlbumArt(3, {}, {1});
    tag.AddAlbumArt(4, {}, {2});
    tag.AddAlbumArt(3, L"other", {3});
    tag.Add(L"Title", L"x");
    // Type and description must both match, so nothing is removed here.
    EXPECT_FALSE(tag.RemoveAlbumArt(L"Back Album Cover", L"unknown"));
    EXPECT_TRUE(tag.RemoveAlbumArt(L"Back Album Cover", {}));
    // The remaining pictures are numbered anew, the third becoming 2, and now stand behind the
    // title.
    EXPECT_EQ(Names(tag), L"Title,_albumart_1_Front Album Cover,_albumart_2_Front Album Cover<subdesc>other");
    EXPECT_EQ(AlbumArtTypeFromName(L"publisher logo"), 20);
    EXPECT_EQ(AlbumArtTypeFromName({}), 3);
}

TEST(NTag, RemovesInternalElements)
{
    const NTag all = Tag({{L"Title", L""},
                          {L"_RIFF_1", L""},
                          {L"_cdtoc", L""},
                          {L"_albumart_1", L""},
                          {L"_CRC", L""},
                          {L"_x", L""}});
    // The flags say which internal elements stay. No flag stands for _x, so it goes even when all
    // bits but one are set.
    for (const auto &[flags, left] : {std::pair(0, L"Title"),
                                      {NTag::KeepRiff | NTag::KeepCRC, L"Title,_RIFF_1,_CRC"},
                                      {~NTag::KeepAlbumArt, L"Title,_RIFF_1,_cdtoc,_CRC"}}) {
        NTag tag = all;
        tag.RemoveInternal(flags);
        EXPECT_EQ(Names(tag), left);
    }
}

TEST(NTag, KeepsTheFullerOfTwoTrackNumbers)
{
    const auto join = [](const wchar_t *first, const wchar_t *second) {
        // The first value is the one already held, the second comes from a tag that is read later.
        NTag tags = Tag({{L"Track", first}}), further = Tag({{L"Track", second}});
        AddReadTag(tags, further);
        return tags.GetValue(L"Track");
    };
    EXPECT_EQ(join(L"3", L"3/12"), L"3/12");
    EXPECT_EQ(join(L"3b", L"3"), L"3b");   // as in an ID3v1 tag
    EXPECT_EQ(join(L"3", L"3b"), L"3b");
    // The numbers disagree, so the first value stays and does not take the total of the other.
    EXPECT_EQ(join(L"3b", L"3a/12"), L"3b");
    EXPECT_EQ(join(L"3/12", L"3b/12"), L"3b/12");
    EXPECT_EQ(join(L"1", L"1-03"), L"1-03");
    EXPECT_EQ(join(L"0", L"3"), L"3");
    // A zero counts as missing, so the number comes from the second tag while the total of the
    // first is kept.
    EXPECT_EQ(join(L"0/12", L"3"), L"3/12");
}

TEST(NTag, FindsTheYearOfADate)
{
    for (const wchar_t *date : {L"2004 03 23", L"23.03.2004", L"3/23/2004", L"23 March 2004", L"20040323"}) {
        EXPECT_EQ(YearWithoutDate(date), L"2004");
        NTag tags = Tag({{L"Year", L"2004"}}), further = Tag({{L"Year", date}});
        AddReadTag(tags, further);
        // The date contains the year already held, so it is fuller and replaces it.
        EXPECT_EQ(tags.GetValue(L"Year"), date);
    }
    // These come back unchanged. A year of two digits is not completed, and eight digits count as
    // a date only with the year in front.
    for (const wchar_t *other : {L"23.03.04", L"23032004", L"0000-01-01", L"circa 1990", L"99", L""})
        EXPECT_EQ(YearWithoutDate(other), other);
}

TEST(NTag, TakesYearsAfterTheNextForMistyped)
{
    // Years are counted from the clock, so the test does not go out of date. tm_year starts at
    // 1900.
    const int thisYear = LocalTimeNow().tm_year + 1900;
    const auto isYear = [&](int ahead, const wchar_t *rest = L"") {
        return ContainsYear(std::to_wstring(thisYear + ahead) + rest);
    };
    EXPECT_TRUE(isYear(0) && isYear(1) && isYear(1, L"-05-12"));
    EXPECT_FALSE(isYear(2) || isYear(2, L"-05-12") || isYear(54));
}

TEST(NTag, IgnoresATempoOf0)
{
    NTag tags = Tag({{L"Tempo", L"0"}}), further = Tag({{L"Tempo", L"98"}});
    AddReadTag(tags, further);
    EXPECT_EQ(tags.GetValue(L"Tempo"), L"98");
}

// Programs cut off the decimals of a tempo, or round it.
TEST(NTag, KeepsTheDecimalsOfATempoUntilItIsChanged)
{
    // 120.3 gives 120 whether it is cut off or rounded, so 120 is the same tempo and gets its
    // decimals back. 121 and 119 cannot come from it and stay as they are.
    for (const auto &[whole, isSame] : {std::pair(L"120", true), {L"121", false}, {L"119", false}}) {
        XStr tempo = whole;
        EXPECT_EQ(KeepFullerValue(L"Tempo", tempo, L"120.3"), isSame);
        EXPECT_EQ(tempo, isSame ? L"120.3" : whole);
    }
}

TEST(NTag, FormatsNumbersWithTotals)
{
    // Plain numbers are padded to two digits and blanks around the slash go. Other forms are left
    // alone, and a number of 0 gives an empty text.
    for (const auto &[value, text] : {std::pair(L"3 / 9", L"03/09"),
                                      {L"12/15", L"12/15"},
                                      {L"7", L"07"},
                                      {L"3b", L"3b"},
                                      {L"1-03", L"1-03"},
                                      {L"0/5", L""}})
        EXPECT_EQ(FormatNumberAndTotal(Tag({{L"Track", value}}), L"Track"), text);
}
