/*
 * Tests the list of strings: splitting and joining, appending, removing, sorting, and the
 * conversion to command lines and zero-terminated blocks. Several cases pass a list, or one of its
 * own items, to a method that changes that same list, so the methods must not rely on their
 * argument staying unchanged.
 */
#include "core/text/string_list.h"
#include "support/print_text.h"

#include <gtest/gtest.h>

#include <cstring>

TEST(StringList, SplitsAndJoins)
{
    EXPECT_EQ(XStrList(L"a,,b", L","), XStrList({L"a", L"", L"b"}));
    EXPECT_EQ(XStrList(L"a,", L","), XStrList({L"a", L""}));
    EXPECT_EQ(XStrList(L",a", L","), XStrList({L"", L"a"}));
    // Neither an empty separator nor an empty text gives an item, not even an empty one.
    EXPECT_EQ(XStrList(L"abc", L""), XStrList());
    EXPECT_EQ(XStrList(L"", L","), XStrList());
    EXPECT_EQ(XStrList({L"a", L"b"}).Join(L", "), L"a, b");
    EXPECT_EQ(XStrList().Join(L", "), L"");

    XStrList lines;
    SplitTextLines(L"a\r\n\r\nb\rc\n", lines);
    // A carriage return alone doesn't end a line, and the final line break is followed by one more
    // empty line.
    EXPECT_EQ(lines, XStrList({L"a", L"", L"b\rc", L""}));

    XStrList list = {L"a;b"};
    // The text to split is an item of the list that receives the result.
    list.Split(list[0], L";");
    EXPECT_EQ(list, XStrList({L"a", L"b"}));
}

TEST(StringList, AppendsWithoutDuplicates)
{
    const XStrList added = {L"a", L"A", L"b", L"b"};
    XStrList noCase = {L"a"};
    // The flags are for allowing duplicates and ignoring case. Added items are also compared with
    // each other, so the second b is left out.
    noCase.Append(added, false, true);
    EXPECT_EQ(noCase, XStrList({L"a", L"b"}));
    XStrList exact = {L"a"};
    exact.Append(added, false);
    EXPECT_EQ(exact, XStrList({L"a", L"A", L"b"}));
    // Doubles the three items to six; a loop up to the growing end would not stop.
    exact.Append(exact);
    EXPECT_EQ(exact.Count(), 6u);
    // The argument refers to an item that is itself removed. Without case, two a and two A match.
    EXPECT_EQ(exact.RemoveAll(exact[0], true), 4u);
    EXPECT_EQ(exact, XStrList({L"b", L"b"}));
}

TEST(StringList, SortsWithAndWithoutCase)
{
    XStrList list = {L"b", L"_", L"B", L"a"};
    list.Sort(true);
    // The underscore comes before the letters because they compare as lower case; by code it lies
    // between B and a, as the next sort shows. The equal b and B keep their order.
    EXPECT_EQ(list, XStrList({L"_", L"a", L"b", L"B"}));
    list.Sort();
    EXPECT_EQ(list, XStrList({L"B", L"_", L"a", L"b"}));
}

TEST(StringList, ParsesCommandLines)
{
    // A backslash escapes a quote, a space or another backslash and is literal before other
    // characters. Only spaces separate, not tabs. An open quote runs to the end, and a lone
    // backslash at the end is dropped.
    const std::pair<const wchar_t *, XStrList> cases[] = {
        {LR"(-a "b c" d\"e "")", {L"-a", L"b c", LR"(d"e)", L""}},
        {LR"(x\y)", {LR"(x\y)"}},
        {LR"(a\ b "c\\" d)", {L"a b", LR"(c\)", L"d"}},
        {L"  a\tb   c  ", {L"a\tb", L"c"}},
        {LR"("runs to the end)", {L"runs to the end"}},
        {L"a \\", {L"a"}},
        {L"", {}},
    };
    for (const auto &[text, arguments] : cases) {
        XStrList list;
        list.ParseCommandLine(text);
        EXPECT_EQ(list, arguments) << XStr(text).ToUTF8();
    }
    EXPECT_EQ(XStrList({L"a b", L"", L"x/y_1.0"}).ToCommandLine(), LR"("a b" "" x/y_1.0)");
}

TEST(StringList, ParsesZeroTerminatedBlocks)
{
    const XStrList list = {L"a", L"", L"b€"};
    for (const auto unit : {XStrList::Unit::Wide, XStrList::Unit::Ansi}) {
        const XMem block = list.ToMultiString(unit);
        XStrList read;
        read.FromMultiString(block.data(), block.size(), unit);
        EXPECT_EQ(read, list);
    }
    // An empty list still has its terminating zero.
    EXPECT_EQ(XStrList().ToMultiString(XStrList::Unit::Wide).size(), sizeof(wchar_t));

    const auto read = [](const char *text, size_t length, wchar_t separator, bool skipEmpty) {
        // Lets the address sanitizer detect reads after the end.
        const std::vector<char> exact(text, text + length);
        XStrList items;
        items.FromMultiString(exact.data(), exact.size(), XStrList::Unit::Ansi, separator, skipEmpty);
        return items;
    };
    // Without skipEmpty, the empty item between the two semicolons ends the list, so c isn't read.
    EXPECT_EQ(read("a;b;;c", 6, L';', false), XStrList({L"a", L"b"}));
    EXPECT_EQ(read("a;b;;c", 6, L';', true), XStrList({L"a", L"b", L"c"}));
    EXPECT_EQ(read("a\0b", 3, 0, false), XStrList({L"a", L"b"}));
    // After the first zero, a semicolon is an ordinary character.
    EXPECT_EQ(read("a;b\0c;d\0", 8, L';', false), XStrList({L"a", L"b", L"c;d"}));
}
