/*
 * Checks how tag texts change between their stored form and the one shown to the user. Line breaks
 * become visible for editing and return afterwards, field names become ASCII and back, spaces are
 * normalized, and bytes that don't name their encoding are decoded. The tests compare strings in
 * memory and need no files.
 */
#include "tags/tag_text.h"
#include "support/print_text.h"

#include <gtest/gtest.h>

TEST(TagText, ShowsLineBreaksForEditing)
{
    const struct {
        const wchar_t *Field;
        bool Braces;
        const wchar_t *Stored, *Edited, *StoredAgain;
    } cases[] = {
        {L"Comment", true, L"a\r\nb", L"a{CR}{LF}b", L"a\r\nb"},
        {L"Comment", false, L"a\r\nb\nc", L"a\rb\rc", L"a\rb\rc"},
        {L"Comment", true, L"x; y", L"x; y", L"x; y"},
        {L"Artist", true, L"x\ry\rz", L"x; y; z", L"x\ry\rz"},
    };
    for (const auto &[field, braces, stored, edited, storedAgain] : cases) {
        XStr value = stored;
        // The third argument selects the direction: true for editing, false for storing. The same
        // value goes both ways, but needn't return unchanged: without braces, \r\n and \n both
        // become \r and stay so.
        ConvertTagLineBreaks(field, value, true, braces);
        EXPECT_EQ(value, edited);
        ConvertTagLineBreaks(field, value, false, braces);
        EXPECT_EQ(value, storedAgain);
    }
}

TEST(TagText, EncodesFieldNamesAsASCII)
{
    for (const auto &[name, encoded] : {std::pair(L"Größe ~", "Gr%C3%B6%C3%9Fe %7E"), {L"100%", "100%"}}) {
        EXPECT_EQ(EncodeTagFieldName(name), encoded);
        EXPECT_EQ(DecodeTagFieldName(encoded), name);
    }
    // Names from other programs
    EXPECT_EQ(DecodeTagFieldName("Größe 5%20%C3"), L"Größe 5%20%C3");
}

TEST(TagText, NormalizesSpaces)
{
    XStr text = L"\u00A0a\u2009b\u2001\u3000 ";
    NormalizeSpaces(text);
    EXPECT_EQ(text, L"a b\u2001");
    text = L"\u3000 ";
    NormalizeSpaces(text);
    EXPECT_EQ(text, L"");
}

// Old programs stored the encoding of their country without naming it.
TEST(TagText, RecognisesJapanese)
{
    const std::pair<std::string_view, const wchar_t *> cases[] = {
        {"\x82\xB3\x82\xAD\x82\xE7", L"さくら"},
        {"\x83\x89\x83\x75 Song \x8F\x89\x97\xF6", L"ラブ Song 初恋"},
        {"\x82\xB3\x82\xAD\x82", L"さく"},    // the end of a field with a fixed size
        {"\x8F\x89\x97\xF6", L"\u008F‰—ö"},   // may have another encoding
        {"Bj\xF6rk \x82quoted\x91 \x83", L"Björk ‚quoted‘ ƒ"},
        {"\xCF\xE5\xF1\xED\xFF", L"Ïåñíÿ"},   // Cyrillic looks like other alphabets
    };
    for (const auto &[bytes, text] : cases)
        EXPECT_EQ(DecodeTagText(bytes), text);
}
