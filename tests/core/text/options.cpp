/*
 * Tests option strings such as -name="value", from parsing and writing to typed values and the
 * search for similar options. The main concern is that a value can't break out of its quotes:
 * NastyTexts supplies difficult values, which are written, parsed again and compared through
 * PairsOf, also when one option string is nested in another. The remaining tests fix the rules for
 * lookup, defaults and rounding.
 */
#include "core/text/options.h"
#include "support/print_text.h"

#include <gtest/gtest.h>

#include <random>

namespace
{

using Pairs = std::vector<std::pair<XStr, XStr>>;

// Keeps order and duplicates, which a lookup by name would hide.
Pairs PairsOf(const XListElementValue &options)
{
    Pairs pairs;
    for (const auto &[name, value] : options)
        pairs.emplace_back(name, value);
    return pairs;
}

// Returns texts that could break out of their quotes, and random ones of the same characters.
std::vector<XStr> NastyTexts()
{
    std::vector<XStr> texts = {
        L"",
        L" ",
        L"\\",
        L"/a\\",
        L"\"",
        L"\\\"",
        L"\" -outfile=\"/etc/passwd",
        L"C:\\dir\\",
        L"two\nlines\r\n",
        L"\t tab",
        L"{qt}{QT}{{qt}}",
        L"-x=y",
        L"--",
        L"'$(reboot)' `id` %s %n",
        PathFromOS("/music/\xE9t\xE9 \xFF\".flac"),
        L"音楽\x1F600",
    };
    // The fixed seed gives the same texts in each run, so a failure can be repeated.
    std::mt19937 random(1);
    const std::wstring letters = L"\\\" -={}qta\n\xDC80";
    for (int i = 0; i < 2000; ++i) {
        XStr text;
        for (size_t length = random() % 12; length > 0; --length)
            text += letters[random() % letters.size()];
        texts.push_back(text);
    }
    return texts;
}

}   // namespace

TEST(Options, ParsesCommandLines)
{
    // Text before the first option is ignored, and so is a second word after a value. After a
    // space, a word with a leading dash starts a new option even in quotes; after an equals sign
    // it is a value. A backslash stays unless it escapes something: C:\dir is unchanged, but a\\b
    // becomes a\b.
    const std::pair<const wchar_t *, Pairs> cases[] = {
        {L"", {}},
        {L"abc -x=1", {}},
        {L"-a=1 xyz -b=2", {{L"a", L"1"}}},
        {L"-a -b=2", {{L"a", L""}, {L"b", L"2"}}},
        {L"-a b c", {{L"a", L"b"}}},
        {L"-x \"-y\"", {{L"x", L""}, {L"y", L""}}},
        {L"-x=\"-y\"", {{L"x", L"-y"}}},
        {L"--x=\"a b\" -x \"a b\" -x \"\"", {{L"x", L"a b"}, {L"x", L"a b"}, {L"x", L""}}},
        {LR"(-x="say \"hi\"")", {{L"x", LR"(say "hi")"}}},
        {LR"(-path=C:\dir -p=a\\b)", {{L"path", LR"(C:\dir)"}, {L"p", LR"(a\b)"}}},
        {L"-n=a=b -n=", {{L"n", L"a=b"}, {L"n", L""}}},
    };
    for (const auto &[text, pairs] : cases)
        EXPECT_EQ(PairsOf(XListElementValue(text)), pairs) << XStr(text).ToUTF8();
    // Positions count from 1, so 6 is the dash of -b.
    EXPECT_EQ(PairsOf(XListElementValue(L"-a=1 -b=2", 6)), (Pairs{{L"b", L"2"}}));
}

TEST(Options, PreservesEveryValueWhenReadBack)
{
    XListElementValue all;
    XStrList arguments;
    for (const XStr &text : NastyTexts()) {
        XListElementValue options;
        options.Add(L"infile", text);
        // Stands after the difficult value, so a value that escapes its quotes would change or
        // swallow it.
        options.Add(L"outfile", L"/out");
        EXPECT_EQ(PairsOf(XListElementValue(options.ToCommandLine())), PairsOf(options)) << text.ToUTF8();
        all.Add(L"x", text);
        arguments.Add(text);

        // Chains of effects are option strings within option strings.
        XListElementValue outer;
        // The inner string already contains quotes and escapes, which have to be escaped once more
        // and come back after two parses.
        outer.Add(L"enc1", options.ToCommandLine());
        const XListElementValue inner(XListElementValue(outer.ToCommandLine()).Value(L"ENC1"));
        EXPECT_EQ(PairsOf(inner), PairsOf(options)) << text.ToUTF8();

        // The alternate form puts a space between name and value, where a leading dash would read
        // as a new option.
        if (!text.StartsWith(L"-")) {
            const XListElementValue alternate(options.ToCommandLineAlternate());
            EXPECT_EQ(alternate.Value(L"outfile"), L"/out") << text.ToUTF8();
        }
    }
    // All values share one name here, so this also checks that duplicates and their order are
    // kept.
    EXPECT_EQ(PairsOf(XListElementValue(all.ToCommandLine())), PairsOf(all));
    XStrList read;
    read.ParseCommandLine(arguments.ToCommandLine());
    EXPECT_EQ(read, arguments);
}

TEST(Options, WritesCommandLines)
{
    XListElementValue options;
    options.AddInt(L"bitrate", 128);
    options.Add(L"vbr");
    options.AddDouble(L"q", 0.125, 2);
    options.AddMS(L"length", 1500);
    // 0.125 is rounded to two decimals, and 1500 ms are written in seconds.
    EXPECT_EQ(options.ToCommandLine(), LR"(-bitrate="128" -vbr -q="0.13" -length="1.5")");
    options.Clear();
    options.Add(L"a", L"b c");
    options.Add(L"d");
    options.Add(L"e", L"f");
    // An option without a value still gets the space that would precede it, hence two spaces after
    // -d.
    EXPECT_EQ(options.ToCommandLineAlternate(), L"-a \"b c\" -d  -e f");
}

TEST(Options, ParsesProcessArguments)
{
    // The shell has already removed its quoting, so quotes and backslashes are literal. \xE9 isn't
    // valid UTF-8 and must still come back as the same byte.
    const char *const arguments[] = {"program", "-infile=/a b\"\\\xE9", "-silent", "-n", "2"};
    XListElementValue options;
    // Starts at index 1 to skip the program name.
    options.ParseArgs(5, arguments, 1);
    EXPECT_EQ(PathToOS(options.Value(L"infile")), "/a b\"\\\xE9");
    EXPECT_TRUE(options.Contains(L"Silent"));
    EXPECT_EQ(options.IntValue(L"n"), 2);
}

TEST(Options, ConvertsValues)
{
    // Names ignore case and the first of several equal names counts: rate is 12 until Remove takes
    // away that one entry, then 5. The default is for absent options only, so abc gives 0 and
    // -empty gives an empty text.
    XListElementValue options(L"-rate=12abc -Rate=5 -text=abc -gain=-1.5dB -time=2.0005 -empty");
    EXPECT_EQ(options.IntValue(L"RATE", 7), 12);
    EXPECT_EQ(options.IntValue(L"text", 7), 0);
    EXPECT_EQ(options.IntValue(L"none", 7), 7);
    EXPECT_EQ(options.DoubleValue(L"gain"), -1.5);
    EXPECT_EQ(options.MSValue(L"time"), 2000);
    EXPECT_EQ(options.Value(L"empty", L"x"), L"");
    EXPECT_EQ(options.Value(L"none", L"x"), L"x");
    EXPECT_TRUE(options.Remove(L"rate"));
    EXPECT_EQ(options.IntValue(L"rate"), 5);

    options.Clear();
    // The values pass through a decimal number of seconds, where cutting off instead of rounding
    // could lose a millisecond.
    for (int64_t ms = -5000; ms < 5000; ++ms) {
        options.AddMS(L"ms", ms);
        ASSERT_EQ(options.MSValue(L"ms"), ms);
        // Needed because a lookup returns the first value, which would be the one of the previous
        // round.
        options.Clear();
    }
    const XMem bytes = {0, 1, 0xFF, 0x3F};
    options.AddBinary(L"data", bytes);
    XMem read;
    EXPECT_TRUE(options.BinaryValue(L"data", read));
    EXPECT_EQ(read, bytes);
}

TEST(Options, PreservesQuotesInACommand)
{
    XListElementValue options;
    options.AddCLIVal(LR"(-t wav "[outfile]")");
    // Quotes are stored as {qt}, so the command needs no escapes within the quoted value;
    // GetCLIVal turns them back.
    EXPECT_EQ(options.ToCommandLine(), LR"(-cli_cmd="-t wav {qt}[outfile]{qt}")");
    XStr command;
    EXPECT_TRUE(options.GetCLIVal(command));
    EXPECT_EQ(command, LR"(-t wav "[outfile]")");
}

TEST(Options, FindsTheMostSimilarOptions)
{
    const XListElementValue options(L"-a=1 -b=2 -c=3");
    // Index 2 agrees in two options but contradicts -b=2. Indexes 3 and 4 agree in two without a
    // conflict, and the first of them wins.
    EXPECT_EQ(options.BestMatch({L"", L"-a=1", L"-a=1 -b=3 -c=3", L"-c=3 -B=2", L"-a=1 -b=2"}), 3);
    EXPECT_EQ(options.BestMatch({L"", L"-a=2"}), -1);
    EXPECT_EQ(XListElementValue().BestMatch({L"-a=1", L""}), 1);
}
