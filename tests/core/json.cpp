/*
 * Checks the JSON parser and writer by parsing text and comparing what is written back, and by
 * building and changing values directly. The cases fix where the parser is lenient, how deeply
 * values may be nested, how numbers and special characters are written, and that lookups of
 * missing values give empty results instead of failing. File access is checked last, including the
 * size limit for reading.
 */
#include "core/json.h"
#include "core/files/files.h"
#include "support/print_text.h"
#include "support/scratch_folder.h"

#include <gtest/gtest.h>

#include <cmath>

using XJSON::AnyType;
using XJSON::Parse;

namespace
{

// Parses a text and writes it again; returns "(none)" if parsing fails.
XStr Rewritten(std::wstring_view text, int form = XJSON::Compact)
{
    const auto value = Parse(text);
    return value ? value->ToString(form) : XStr(L"(none)");
}

// A depth of 2 gives "[[]]".
std::wstring Nested(size_t depth)
{
    return std::wstring(depth, L'[') + std::wstring(depth, L']');
}

}   // namespace

TEST(Json, ParsesText)
{
    // Text after a complete value is ignored, so "12abc" gives 12. An unclosed string is accepted
    // on its own but not inside an object. Unknown or incomplete escapes vanish: "a\qb" becomes
    // "ab". Repeated names are all kept.
    const std::pair<const wchar_t *, const wchar_t *> cases[] = {
        {L" {\"a\" : 1 ,\n\"a\":[ ], \"b\":{\"c\":null}} ", LR"({"a":1,"a":[],"b":{"c":null}})"},
        {L"[1,-2.5e1,+3,tRuE,FALSE]", L"[1,-25,3,true,false]"},
        {L"12abc", L"12"},
        {L"nullx", L"null"},
        {L"\"abc", L"\"abc\""},
        {LR"("a\qb\u0041\u00\/\"\\\b\f\n\r\t\u0001")", LR"("abA/\"\\\b\f\n\r\t\u0001")"},
        {LR"("\uD83C\uDFB5")", L"\"\x1F3B5\""},
        {LR"("\uDC80 \uD83C")", L"\"\xDC80 \xD83C\""},
        {L"{\"a\":\"b", L"(none)"},
        {L"{1:2}", L"(none)"},
        {L"{\"a\" 1}", L"(none)"},
        {L"[1 2]", L"(none)"},
        {L"[1,]", L"(none)"},
        {L"[", L"(none)"},
        {L"nul", L"(none)"},
        {L"", L"(none)"},
    };
    for (const auto &[text, rewritten] : cases)
        EXPECT_EQ(Rewritten(text), rewritten) << XStr(text).ToUTF8();
    // 200 levels are the limit. A million must fail by this limit instead of exhausting the stack.
    EXPECT_EQ(Rewritten(Nested(200)), Nested(200));
    EXPECT_EQ(Rewritten(Nested(201)), L"(none)");
    EXPECT_EQ(Rewritten(Nested(1'000'000)), L"(none)");
}

TEST(Json, WritesNumbers)
{
    // Fractions are rounded to seven decimals, so 2.5e-9 becomes 0. JSON has no NaN, so it is
    // written as a string.
    const std::pair<double, const wchar_t *> cases[] = {
        {3, L"3"},
        {-5, L"-5"},
        {4294967295.0, L"4294967295"},
        {0.1, L"0.1"},
        {2.5e-9, L"0"},
        {1.0 / 3, L"0.3333333"},
        {std::nan(""), L"\"NAN\""},
        {1e20, L"100000000000000000000"},
    };
    for (const auto &[number, text] : cases)
        EXPECT_EQ(AnyType(number).ToString(), text);
}

TEST(Json, IndentsNestedValues)
{
    EXPECT_EQ(Rewritten(LR"({"a":1,"b":[1,2],"c":{"d":"x"},"e":{},"f":[{"g":0}]})", XJSON::Indented), LR"({
    "a":1,
    "b":[1, 2],
    "c":{
        "d":"x"
    },
    "e":{
    },
    "f":[
        {
            "g":0
        }
    ]
})");
    XJSON::Array shortList;
    for (int i = 0; i < 39; ++i)
        shortList.Add(1);   // 195 characters, the longest list for one line
    EXPECT_FALSE(AnyType(shortList).ToString(XJSON::Indented).Contains(L"\n"));
    // One element more breaks the list from its first element on, instead of wrapping it at the
    // end.
    shortList.Add(1);
    EXPECT_TRUE(AnyType(shortList).ToString(XJSON::Indented).StartsWith(L"[\n    1,\n    1"));
}

TEST(Json, EscapesNonAsciiCharacters)
{
    const XStr text = L"é \x1F3B5 \xDC80 /\x7F\x80";
    const XStr written = AnyType(text).ToString(XJSON::AsciiOnly);
    // The character above U+FFFF is written as two surrogates, a lone surrogate as itself. 7F is
    // still ASCII and stays, 80 is the first to be escaped.
    EXPECT_EQ(written, L"\"\\u00E9 \\uD83C\\uDFB5 \\uDC80 /\x7F\\u0080\"");
    EXPECT_EQ(Parse(written)->AsString(), text);
}

TEST(Json, FindsAndChangesValues)
{
    AnyType root;
    XJSON::Object &object = root.MakeObject();
    XJSON::Object &first = object.AddObject(L"first");
    for (int i = 0; i < 100; ++i)
        object.Add(L"a", i);
    first.Add(L"Name", L"value");   // must still be valid after the list has grown

    EXPECT_EQ(root.AsObject().Get(L"first").AsObject().GetNoCase(L"NAME").AsString(), L"value");
    // Of a hundred entries with this name, the first one counts.
    EXPECT_EQ(object.Get(L"a").AsNumber(), 0);
    EXPECT_EQ(object.Get(L"A").GetType(), XJSON::Type::Null);
    EXPECT_EQ(object.Get(L"a").AsObject().Get(L"x").AsArray().At(0).AsString(), L"");
    // The object has 101 entries, so -1 and 101 lie just outside 0 to 100.
    EXPECT_EQ(object.At(-1).GetType(), XJSON::Type::Null);
    EXPECT_EQ(object.At(101).GetType(), XJSON::Type::Null);
    EXPECT_EQ(object.NameAt(101), L"");

    // The copy must be independent at all levels: removing all "a" entries and overwriting "first"
    // in the original must not reach it.
    const AnyType copy = root;
    object.Remove(L"a");
    object.SetAt(0, true);
    EXPECT_EQ(root.ToString(), L"{\"first\":true}");
    EXPECT_EQ(copy.AsObject().Count(), 101u);
    EXPECT_EQ(copy.AsObject().Get(L"first").AsObject().Count(), 1u);
}

TEST(Json, ReadsAndWritesFiles)
{
    const ScratchFolder folder;
    const XStr path = PathFromOS(folder / "a.json");
    EXPECT_FALSE(XJSON::ReadFile(path, 100));
    EXPECT_TRUE(XJSON::WriteFile(path, L"ä"));
    // The quotes take two bytes and the letter two more in UTF-8, so a limit of 4 is just enough.
    EXPECT_EQ(XJSON::ReadFile(path, 4)->AsString(), L"ä");
    EXPECT_FALSE(XJSON::ReadFile(path, 3));
    EXPECT_FALSE(XJSON::WriteFile(path + L"/no/such/folder", L"x"));
}
