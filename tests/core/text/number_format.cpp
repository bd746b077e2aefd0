/*
 * Tests how numbers, file sizes and durations are written for display, and that text meant for
 * programs keeps its decimal point in every locale. The locale part needs its own process: the
 * last test builds a German locale in a scratch folder and starts this program again to run
 * InGerman with it.
 */
#include "core/text/number_format.h"
#include "core/json.h"
#include "core/text/options.h"
#include "support/environment.h"
#include "support/folders.h"
#include "support/main.h"
#include "support/print_text.h"
#include "support/scratch_folder.h"

#include <gtest/gtest.h>

#include <clocale>

TEST(NumberFormat, GroupsDigits)
{
    // Only digits before the decimal point are grouped, a sign doesn't count as a digit, and text
    // that isn't a number passes unchanged.
    const std::pair<const wchar_t *, const wchar_t *> cases[] = {
        {L"1234567", L"1,234,567"},
        {L"-123456", L"-123,456"},
        {L"-1234.5678", L"-1,234.5678"},
        {L"100", L"100"},
        {L"", L""},
        {L"0.1234567", L"0.1234567"},
        {L"NaN", L"NaN"},
    };
    for (const auto &[plain, grouped] : cases)
        EXPECT_EQ(ApplyNumberFormat(plain, 1), grouped);
}

TEST(NumberFormat, FormatsFileSizes)
{
    // The unit follows from the bytes before rounding: 1048575 is one short of a megabyte and
    // stays at 1,024 KB. TB is the largest unit here.
    const std::pair<int64_t, const wchar_t *> cases[] = {
        {0, L"0 bytes"},      {1, L"1 byte"},     {1023, L"1023 bytes"},
        {1024, L"1 KB"},      {1536, L"2 KB"},    {1048575, L"1,024 KB"},
        {1572864, L"1.5 MB"}, {1 << 30, L"1 GB"}, {int64_t(5) << 50, L"5,120 TB"},
    };
    for (const auto &[bytes, text] : cases)
        EXPECT_EQ(FormatFileSize(bytes, false, 1), text);
    // With true, the unit is KB at any size. 500 bytes become 1 KB, so that only an empty file
    // shows 0.
    EXPECT_EQ(FormatFileSize(500, true, 1), L"1 KB");
    EXPECT_EQ(FormatFileSize(0, true, 1), L"0 KB");
    EXPECT_EQ(FormatFileSize(3 << 20, true, 1), L"3,072 KB");
}

TEST(NumberFormat, FormatsDurations)
{
    const EnvironmentChange locale("LC_ALL", "C");
    // 3723000 ms are 1 hour, 2 minutes and 3 seconds; style 0 shows just the two largest units.
    // Style 4 drops fractions, 1 to 3 are clock formats, and the unknown 7 gives an empty text.
    const struct {
        int64_t Milliseconds;
        int Style;
        const wchar_t *Text;
    } cases[] = {
        {3723000, 0, L"1 hour 2 minutes"},
        {7200000, 0, L"2 hours"},
        {62000, 0, L"1 minute 2 seconds"},
        {2500, 0, L"2.5 seconds"},
        {2500, 4, L"2 seconds"},
        {250, 0, L"250 mili-seconds"},
        {250, 4, L"0"},
        {0, 0, L"0"},
        {3723000, 1, L"1:02:03"},
        {9000, 1, L"0:09"},
        {9000, 2, L"00:00:09"},
        {9250, 3, L"00:00:09.250"},
        {9250, 7, L""},
    };
    for (const auto &[milliseconds, style, text] : cases)
        EXPECT_EQ(FormatDuration(milliseconds, style), text);
}

// Runs in a child process with the German locale.
CHILD_PROCESS(InGerman)
{
    // The last argument selects the grouping: 0 follows the locale, 1 is fixed to comma and point.
    EXPECT_EQ(FormatDecimal(1234.5, 2, false, 0), L"1.234,5");
    EXPECT_EQ(FormatDecimal(1234.5, 2, false, 1), L"1,234.5");

    // From here on the C library itself writes a decimal comma, which must not reach the
    // conversions below.
    ASSERT_TRUE(std::setlocale(LC_ALL, ""));   // as Qt does
    EXPECT_EQ(XStr::Printf(L"%.1f", 1234.5), L"1234.5");
    EXPECT_EQ(ParseDouble(L"1234.5"), 1234.5);
    EXPECT_EQ(XJSON::Parse(L"1234.5")->ToString(), L"1234.5");
    XListElementValue options;
    options.AddDouble(L"gain", 1234.5, 1);
    EXPECT_EQ(options.ToCommandLine(), L"-gain=\"1234.5\"");
    EXPECT_EQ(options.DoubleValue(L"gain"), 1234.5);
}

TEST(NumberFormat, OnlyDisplayedNumbersFollowTheLocale)
{
    const ScratchFolder folder;
    folder.Run("localedef -i de_DE -f UTF-8 ./de_DE.UTF-8");
    // The C library never frees the locale data that it loads from LOCPATH.
    folder.Run("ASAN_OPTIONS=detect_leaks=0 LOCPATH=. LC_ALL=de_DE.UTF-8 " PROGRAM_FOLDER
               "/test-core --child=InGerman");
}
