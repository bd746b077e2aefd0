/*
 * Checks that decoding UTF-8 stops at the first invalid sequence or zero byte, and that characters
 * at the limits of each sequence length survive a round trip.
 */
#include "core/text.h"
#include "print_text.h"

#include <gtest/gtest.h>

namespace
{

const XStr grin = L"\x1F600";

TEST(Text, ReadsUTF8UpToTheFirstInvalidSequence)
{
    // The literal with \xFF is split because the hex escape would otherwise take in the letters c
    // and d.
    const std::pair<std::string_view, XStr> cases[] = {
        {"", L""},
        {"eight characters and more", L"eight characters and more"},
        {"Bj\xC3\xB6rk, \xE2\x82\xAC 5, \xF0\x9F\x98\x80!", L"Björk, € 5, " + grin + L"!"},
        {"ab\xFF"
         "cd",
         L"ab"},
        {"eight characters\xC3", L"eight characters"},
        {"a\xE2\x82", L"a"},
        {"\xC0\xAF", L""},   // a slash in too many bytes
        {"a\xE0\x80\x80", L"a"},
        {"a\x80", L"a"},
        {"\xED\xA0\x80", L"\xD800"},   // surrogates and what lies above Unicode are taken as they are
        {"\xFD\xBF\xBF\xBF\xBF\xBF", L"\x7FFFFFFF"},
        {std::string_view("a\0b", 3), L"a"},
    };
    for (const auto &[bytes, text] : cases) {
        EXPECT_EQ(XStr::FromUTF8(bytes), text);
    }
    // The last and first characters of neighbouring sequence lengths, from one byte up to the six
    // of the old 31-bit form.
    for (const wchar_t c : {L'\x7F', L'\x80', L'\x7FF', L'\x800', L'\xFFFF', L'\x10000', L'\x1FFFFF',
                            L'\x200000', L'\x3FFFFFF', L'\x4000000', L'\x7FFFFFFF'}) {
        const XStr text = std::wstring(20, c);
        EXPECT_EQ(XStr::FromUTF8(text.ToUTF8()), text) << std::hex << static_cast<int>(c);
    }
}

}   // namespace
