/*
 * Tests how the tags of several files are shown as one, and how a field with several values is
 * shown in a single line. Values are separated by a carriage return in the tag and by a semicolon
 * on display.
 */
#include "tags/qx_tag.h"

#include "support/print_text.h"

#include <gtest/gtest.h>

static QXTag Tag(std::initializer_list<std::pair<const wchar_t *, const wchar_t *>> fields)
{
    QXTag tag;
    for (const auto &[name, value] : fields)
        tag.Add(name, value);
    return tag;
}

TEST(QXTag, ShowsCommonValuesOfFiles)
{
    const std::vector<QXTag> tags = {
        Tag({{L"Artist", L"a"}, {L"Album", L"b"}, {L"Year", L"1"}}),
        Tag({{L"ARTIST", L"a"}, {L"Album", L"B"}, {L"Genre", L"x"}}),
        Tag({{L"Artist", L"a"}, {L"Album", L"b"}, {L"Genre", L"x"}}),
    };
    // Names match without regard to case, but values do not: b and B differ. A field that some of
    // the files lack, like Year, counts as different too.
    EXPECT_EQ(QXTag::combineTags(tags).Tags, Tag({{L"Artist", L"a"},
                                                  {L"Album", L"<different>"},
                                                  {L"Year", L"<different>"},
                                                  {L"Genre", L"<different>"}})
                                                 .Tags);
    // One tag alone comes back unchanged.
    EXPECT_EQ(QXTag::combineTags(std::span(tags).first(1)).Tags, tags[0].Tags);
}

TEST(QXTag, ShowsSeveralValuesInOneLine)
{
    EXPECT_EQ(QXTag::multiValToDisplay(L"a\r\nb\rc"), L"a; b; c");
    // The blank after a semicolon is optional here, though the display writes it.
    EXPECT_EQ(QXTag::multiValFromDisplay(L"a; b;c"), L"a\rb\rc");
    EXPECT_FALSE(QXTag::isFieldMultiVal(L"COMMENT about"));
    EXPECT_TRUE(QXTag::isFieldMultiVal(L"Artist"));
    EXPECT_FALSE(Tag({}).getTagStrings(L"Artist"));
    EXPECT_EQ(Tag({{L"Artist", L"a\rb"}}).getTagStrings(L"ARTIST"), (XStrList{L"a", L"b"}));
}
