/*
 * Tests the string class and the free functions around it: encodings, comparison, searching,
 * editing, numbers, formatting, letter case and Base64. Positions count from 1 and 0 means not
 * found, which most of the search and edit cases rely on. The tables favour limits, where a
 * conversion must stop, round, clamp or give an empty text, and some cases use one text as both
 * source and target.
 */
#include "core/text/text.h"
#include "core/text/letter_case.h"
#include "support/print_text.h"

#include <gtest/gtest.h>

#include <cmath>
#include <limits>

TEST(Text, DecodesUTF8UpToTheFirstInvalidSequence)
{
    // The bytes after \xFF are a separate literal because the hex escape would otherwise include c
    // and d. A zero byte ends the text even though the view is longer.
    const std::pair<std::string_view, XStr> cases[] = {
        {"", L""},
        {"eight characters and more", L"eight characters and more"},
        {"Bj\xC3\xB6rk, \xE2\x82\xAC 5, \xF0\x9F\x98\x80!", L"Björk, € 5, \x1F600!"},
        {"ab\xFF"
         "cd",
         L"ab"},
        {"eight characters\xC3", L"eight characters"},
        {"a\xE2\x82", L"a"},
        {"\xC0\xAF", L""},   // a slash in an overlong encoding
        {"a\xE0\x80\x80", L"a"},
        {"a\x80", L"a"},
        {"\xED\xA0\x80", L"\xD800"},   // surrogates and values above U+10FFFF are accepted
        {"\xFD\xBF\xBF\xBF\xBF\xBF", L"\x7FFFFFFF"},
        {std::string_view("a\0b", 3), L"a"},
    };
    for (const auto &[bytes, text] : cases)
        EXPECT_EQ(XStr::FromUTF8(bytes), text);
}

TEST(Text, ConvertsEveryCharacterToUTF8AndBack)
{
    // The values lie on both sides of the limits between sequence lengths; 0xDC80 is a lone
    // surrogate, which has to survive too.
    for (const int c : {0x7F, 0x80, 0x7FF, 0x800, 0xDC80, 0xFFFF, 0x10000, 0x1FFFFF, 0x200000, 0x3FFFFFF,
                        0x4000000, 0x7FFFFFFF}) {
        // Twenty long sequences followed by plain letters also test the change from one kind to
        // the other.
        const XStr text = std::wstring(20, static_cast<wchar_t>(c)) + L"abcdefghij";
        EXPECT_EQ(XStr::FromUTF8(text.ToUTF8()), text) << std::hex << c;
    }
    EXPECT_EQ(XStr(std::wstring{static_cast<wchar_t>(0x80000000), L'é'}).ToUTF8(), "é");   // can't be encoded
}

TEST(Text, PreservesFileNamesThatAreNotUTF8)
{
    // A byte that isn't valid UTF-8 is held as a surrogate, 0x80 as U+DC80. The encoded form of
    // that surrogate must therefore count as invalid itself, or its three bytes would come back as
    // one.
    const std::string names[] = {
        "caf\xE9.flac",   // Latin-1
        "\xFF\xFE\x80",
        "long enough \xE2\x82",            // an incomplete character
        "\xED\xB2\x80 and \xED\xA0\x80",   // surrogates, including the one that represents 0x80
        "\xC0\xAF\xF7\xBF\xBF\xBF",
        "caf\xC3\xA9 \xF0\x9F\x98\x80",
    };
    for (const std::string &name : names) {
        const XStr path = PathFromOS(name);
        EXPECT_EQ(PathToOS(path), name);
        EXPECT_EQ(PathToOS(XStr::FromUTF8(path.ToUTF8())), name) << "by way of UTF-8 text";
        EXPECT_EQ(PathToOS(XStr::FromUTF16(path.ToUTF16())), name) << "by way of UTF-16 text";
    }
    EXPECT_EQ(PathFromOS("caf\xC3\xA9"), L"café");
}

TEST(Text, ConvertsWindows1252)
{
    std::string all;
    for (int byte = 1; byte < 256; ++byte)
        all += static_cast<char>(byte);
    const XStr text = XStr::FromAnsi(all);
    // The text starts with byte 1, so each position equals its byte value. The five bytes that
    // Windows-1252 leaves undefined keep their value as a character.
    EXPECT_EQ(text.SubStr(0x80, 0x9F), L"€\x81‚ƒ„…†‡ˆ‰Š‹Œ\x8DŽ\x8F\x90‘’“”•–—˜™š›œ\x9DžŸ");
    EXPECT_EQ(text.ToAnsi(), all);
    // U+0080 can't become the byte 0x80, which stands for the euro sign.
    EXPECT_EQ(XStr(L"\x80Ā\x1F600").ToAnsi(), "___");
}

TEST(Text, ConvertsUTF16)
{
    EXPECT_EQ(XStr(L"a\x1F600").ToUTF16(), u"a\xD83D\xDE00");
    EXPECT_EQ(XStr(L"\x110000").ToUTF16(), u"?");
    // Only a high surrogate followed by a low one is joined; the two single ones are kept as they
    // are.
    EXPECT_EQ(XStr::FromUTF16(u"\xD83D\xDE00\xDE00\xD83D"), L"\x1F600\xDE00\xD83D");
}

TEST(Text, ComparesWithAndWithoutCase)
{
    EXPECT_EQ(XStr::Compare(L"abc", L"", -1), 1);
    // A limit of 2 compares just the first two characters. With -1, abc equals its beginning ab,
    // yet against an empty text it is greater.
    EXPECT_EQ(XStr::Compare(L"ab", L"abc", 2), 0);
    EXPECT_EQ(XStr::Compare(L"abc", L"ab", -1), 0);
    EXPECT_EQ(XStr::Compare(L"ab", L"abc"), -1);
    // Letters compare as lower case here: the underscore is 0x5F, between A at 0x41 and a at 0x61.
    EXPECT_EQ(XStr::Compare(L"_", L"A", 0, true), -1);
    EXPECT_EQ(XStr::Compare(L"É", L"é", 0, true), 0);
    // The capital sigma has two small forms, and the one at the end of a word must match as well.
    EXPECT_TRUE(XStr(L"Кино, ΟΔΟΣ").Equals(L"КИНО, οδος", true));
    EXPECT_FALSE(XStr(L"\x212A\x130").Equals(L"ki", true));   // no letter equals an ASCII one
    EXPECT_TRUE(XStr(L"Track.FLAC").EndsWith(L".flac", true));
    // The suffix is longer than the text, so its start would lie before the beginning.
    EXPECT_FALSE(XStr(L"c").EndsWith(L"abc"));
    EXPECT_TRUE(XStr(L"abc").StartsWith(L""));
    EXPECT_FALSE(XStr(L"a").StartsWith(L"AB", true));
}

TEST(Text, FindsAndExtractsParts)
{
    const XStr text = L"abcdABCD";
    EXPECT_EQ(text.Find(L"", 3), 3);
    // The text has 8 characters, so a search from 9 finds nothing, not even an empty text.
    EXPECT_EQ(text.Find(L"", 9), 0);
    EXPECT_EQ(text.Find(L"cD", 1, true), 3);
    EXPECT_EQ(text.Find(L"cd", 4, true), 7);
    EXPECT_EQ(text.Find(L"cd", 4), 0);
    EXPECT_EQ(text.Find(L"CDE", 1, true), 0);
    EXPECT_EQ(text.ReverseFindChar(L'A'), 5);
    EXPECT_EQ(text.ReverseFindChar(L'A', 4), 0);
    // The arguments are the first and last position. An end beyond the text is clamped, but a
    // start of 0 gives an empty result.
    EXPECT_EQ(text.SubStr(7, 100), L"CD");
    EXPECT_EQ(text.SubStr(0, 3), L"");
    EXPECT_EQ(text.Right(3), L"BCD");
    EXPECT_EQ(text.Right(100), text);
    EXPECT_EQ(text.Left(100), text);

    XStr left = L"key=a=b";
    XStr right;
    // The source is also the first output, so the right part must be taken before left is
    // overwritten. The split is at the first equals sign.
    left.SplitAt(L"=", left, right);
    EXPECT_EQ(left, L"key");
    EXPECT_EQ(right, L"a=b");
}

TEST(Text, InsertsAndDeletesCharacters)
{
    const auto after = [](XStr text, auto edit) {
        edit(text);
        return text;
    };
    // Position 4 is just behind the last character and appends; 5 would leave a gap and changes
    // nothing.
    EXPECT_EQ(after(L"abc", [](XStr &t) { t.Insert(L"xy", 4); }), L"abcxy");
    EXPECT_EQ(after(L"abc", [](XStr &t) { t.Insert(L"xy", 5); }), L"abc");
    EXPECT_EQ(after(L"abc", [](XStr &t) { t.InsertChar(L'x', XStr::End); }), L"abcx");
    EXPECT_EQ(after(L"abc", [](XStr &t) { t.DeleteRange(2, 10); }), L"a");
    EXPECT_EQ(after(L"abc", [](XStr &t) { t.Delete(2, 1); }), L"ac");
    // Position plus count would overflow, so the count has to be limited to what is left.
    EXPECT_EQ(after(L"abc", [](XStr &t) { t.Delete(2, std::numeric_limits<int64_t>::max()); }), L"a");
    EXPECT_EQ(after(L"abc", [](XStr &t) { EXPECT_EQ(t.DeleteChar(XStr::End), L'c'); }), L"ab");
    EXPECT_EQ(after(L"abc", [](XStr &t) { t.RemoveRight(5); }), L"");
    // Lengthens the text only if the last argument is true.
    EXPECT_EQ(after(L"abc", [](XStr &t) { t.Resize(5, L'x'); }), L"abc");
    EXPECT_EQ(after(L"abc", [](XStr &t) { t.Resize(5, L'x', true); }), L"abcxx");
    // Removes spaces only, so the tab stays.
    EXPECT_EQ(after(L"  \ta b  ", [](XStr &t) { t.Trim(); }), L"\ta b");
    EXPECT_EQ(after(L"   ", [](XStr &t) { t.Trim(); }), L"");
    // The search continues behind each replacement: two pairs become two letters, which aren't
    // replaced again.
    EXPECT_EQ(after(L"aaaa", [](XStr &t) { t.Replace(L"aa", L"a"); }), L"aa");
    EXPECT_EQ(after(L"xAbx", [](XStr &t) { t.Replace(L"aB", L"[ab]", true); }), L"x[ab]x");
    // The replacement is the text being edited; it must be inserted as it was at the start, giving
    // a, abc, c.
    EXPECT_EQ(after(L"abc", [](XStr &t) { t.Replace(L"b", t); }), L"aabcc");
    EXPECT_EQ(XStr(L"straße 1\x1F600").Upper(), L"STRAßE 1\x1F600");

    XStr source = L"taken";
    source.UserData = 7;
    // Moving also takes UserData and leaves the source empty and usable, which the following
    // checks read.
    const XStr target = std::move(source);
    EXPECT_EQ(target.UserData, 7u);
    EXPECT_EQ(source.UserData, 0u);
    EXPECT_EQ(source, L"");
}

TEST(Text, ConvertsFromNumbers)
{
    EXPECT_EQ(XStr::FromInt64(std::numeric_limits<int64_t>::min()), L"-9223372036854775808");
    EXPECT_EQ(XStr::FromInt64(0), L"0");
    EXPECT_EQ(XStr::FromUInt64(std::numeric_limits<uint64_t>::max()), L"18446744073709551615");
    // Keeps the lowest three digits and cuts off the 1.
    EXPECT_EQ(XStr::Hex(0x1ABC, 3), L"ABC");
    EXPECT_EQ(XStr::Hex(1, 0), L"");
    EXPECT_EQ(XStr::Hex64(0), L"0");
    EXPECT_EQ(XStr::FromBytesHex("\x01\xFE", 2), L"01FE");

    const double infinity = std::numeric_limits<double>::infinity();
    // Halves are rounded away from zero, and 0.999 carries into the whole part. 1.23456789e20
    // doesn't fit in 64 bits but is still written in full, while 1e100 and infinity give NaN. 0.1
    // with 18 decimals must not show the inexact binary digits.
    const struct {
        double Value;
        int Decimals;
        const wchar_t *Text;
    } cases[] = {
        {std::nan(""), 2, L"NAN"},
        {1e100, 0, L"NaN"},
        {-infinity, 0, L"NaN"},
        {2.5, 0, L"3"},
        {-2.5, 0, L"-3"},
        {0.5, 3, L"0.5"},
        {12, 2, L"12"},
        {0.05, 2, L"0.05"},
        {-0.001, 1, L"-0"},
        {0.999, 2, L"1"},
        {1234.5678, 3, L"1234.568"},
        {9007199254740992.0, 0, L"9007199254740992"},
        {1.23456789e20, 0, L"123456789000000000000"},
        {0.1, 18, L"0.1"},
    };
    for (const auto &[value, decimals, text] : cases)
        EXPECT_EQ(XStr::FromDouble(value, decimals), text);
    EXPECT_EQ(XStr::FromDouble(0.5, 3, true), L"0.500");
    EXPECT_EQ(XStr::FromDouble(12, 2, true), L"12.00");
}

TEST(Text, ConvertsToNumbers)
{
    EXPECT_EQ(XStr(L"  -12abc").ToInt64(), -12);
    EXPECT_EQ(XStr(L"+-3").ToInt64(), 0);
    EXPECT_EQ(XStr(L"-9223372036854775808").ToInt64(), std::numeric_limits<int64_t>::min());
    // A negative number gives 0 instead of wrapping around to a huge one.
    EXPECT_EQ(XStr(L"-5").ToUInt64(), 0u);
    EXPECT_EQ(XStr(L"+5").ToUInt64(), 5u);
    EXPECT_EQ(XStr(L"1fFg").HexToUInt64(), 0x1FFu);
    EXPECT_EQ(ParseDouble(L"  -3.25 xyz"), -3.25);
    EXPECT_EQ(ParseDouble(L"1.5xyz"), 1.5);
    // Accepts two signs, unlike ToInt64 above, which gives 0.
    EXPECT_EQ(ParseDouble(L"+-2"), -2);
    // Stops at the e; only ParseDoubleWithExponent reads an exponent.
    EXPECT_EQ(ParseDouble(L"1e3"), 1);
    EXPECT_EQ(ParseDouble(L".5"), 0.5);
    EXPECT_EQ(ParseDouble(L"5."), 5);
    EXPECT_EQ(ParseDouble(L"-"), 0);
    EXPECT_EQ(ParseDoubleWithExponent(L"1.5e3"), 1500);
    EXPECT_EQ(ParseDoubleWithExponent(L"2E-2"), 0.02);
}

TEST(Text, FormatsLikePrintf)
{
    EXPECT_EQ(XStr::Printf(L"%05d|%5d|%+d|%+5d", -42, -42, 0, 7), L"-0042|  -42|+0|   +7");
    EXPECT_EQ(XStr::Printf(L"%04X %x %u", 255, 255, -1), L"00FF ff 4294967295");
    // 2.5 becomes 3, whereas the C library by default rounds such a half to the even 2.
    EXPECT_EQ(XStr::Printf(L"%.2f %+.1f %.0f", 2.5, 1.0, 2.5), L"2.50 +1.0 3");
    EXPECT_EQ(XStr::Printf(L"%s%% %c", L"50", L'é'), L"50% é");
    // %i keeps the low 32 bits of the argument, so 0x100000005 gives 5; %lli prints all of it.
    EXPECT_EQ(XStr::Printf(L"%i %lli %llX", 0x1'0000'0005, 0x1'0000'0005, uint64_t(0) - 1),
              L"5 4294967301 FFFFFFFFFFFFFFFF");
    EXPECT_EQ(XStr::Printf(L"%s", XStr(L"%d and %s")), L"%d and %s");
    // A format that can't be parsed gives an empty text, not a partial one.
    EXPECT_EQ(XStr::Printf(L"50%"), L"");
    EXPECT_EQ(XStr::Printf(L"%.1.2f", 1.0), L"");
}

TEST(Text, ChangesTheCaseOfAllScripts)
{
    // ß becomes two letters, so the result can be longer than the input, unlike with Upper.
    EXPECT_EQ(ToUpperCase(L"dvořák, straße, кино, ǆ, ა"), L"DVOŘÁK, STRASSE, КИНО, Ǆ, Ა");
    // A sigma at the end of a word becomes ς; one that stands alone or starts a word becomes σ.
    EXPECT_EQ(ToLowerCase(L"DVOŘÁK, İSTANBUL, КИНО, Σ ΟΔΟΣ ΣΑΣ"), L"dvořák, istanbul, кино, σ οδος σας");
    EXPECT_EQ(ToCapital(L'ř'), L'Ř');
    // This letter has a title form that differs from its upper case form, while the Georgian
    // letter below keeps its shape at the start of a word.
    EXPECT_EQ(ToCapital(L'ǆ'), L'ǅ');
    EXPECT_EQ(ToCapital(L'ა'), L'ა');
}

TEST(Text, FoldsToAscii)
{
    // Accents are dropped, even separate ones, and a character without an ASCII base letter
    // becomes one underscore.
    EXPECT_EQ(FoldToAscii(L"Ærøskøbing"), L"_roskobing");
    EXPECT_EQ(FoldToAscii(L"e\x301 Łódź ß 音"), L"e Lodz _ _");
}

TEST(Text, ConvertsBase64)
{
    const std::pair<std::string, std::string> cases[] = {
        {"", ""}, {"f", "Zg=="}, {"fo", "Zm8="}, {"foo", "Zm9v"}, {"\xFB\xFF\xFE!", "+//+IQ=="}};
    std::string decoded;
    for (const auto &[bytes, text] : cases) {
        EXPECT_EQ(Base64Encode(bytes.data(), bytes.size()), text);
        // The same string receives each result, so decoding has to replace its old contents.
        EXPECT_TRUE(Base64Decode(text, decoded));
        EXPECT_EQ(decoded, bytes);
    }
    // Line breaks are skipped and missing padding is accepted.
    EXPECT_TRUE(Base64Decode("Zm9v\r\nZm8", decoded));
    EXPECT_EQ(decoded, "foofo");
    // The fifth character is left alone with 6 bits, too few for a byte.
    EXPECT_FALSE(Base64Decode("Zm9vZ", decoded));
}
