/*
 * Turns typed quantities and durations into numbers and compares them with tables of expected
 * results, in which an empty optional marks text that has to be rejected.
 */
#include "ui/models/quantities.h"

#include <gtest/gtest.h>

TEST(Quantities, AreReadAsPeopleTypeThem)
{
    constexpr QuantityUnit units[] = {{L"KB", 1}, {L"MB", 1024}};
    // A separator before exactly three digits groups thousands, so "2.048" is 2048, unless only a
    // zero precedes it: "0.500 MB" is 0.5 × 1024 = 512.
    const std::pair<const wchar_t *, std::optional<double>> cases[] = {
        {L"750", 750},          {L"750 KB", 750},         {L"1 MB", 1024},        {L"1,5 mb", 1536},
        {L"2,048 KB", 2048},    {L"2.048", 2048},         {L"2 048", 2048},       {L"1.234.567,5", 1234567.5},
        {L"0.500 MB", 512},     {L"\u221230 ", -30},      {L"30.5", 30.5},        {L"", std::nullopt},
        {L"abc", std::nullopt}, {L"1 GiB", std::nullopt}, {L"1 2", std::nullopt}, {L"1,2,3", std::nullopt},
    };
    for (const auto &[text, number] : cases)
        EXPECT_EQ(parseQuantity(text, units), number) << XStr(text).ToUTF8();
}

TEST(Quantities, IncludeDurations)
{
    // A bare number counts as milliseconds, but after a unit it takes the next smaller one: "1 h
    // 30" is 3,600,000 + 30 × 60,000 = 5,400,000.
    const std::pair<const wchar_t *, std::optional<double>> cases[] = {
        {L"500", 500},
        {L"90 s", 90'000},
        {L"10 min", 600'000},
        {L"10m", 600'000},
        {L"1,500 ms", 1500},
        {L"1.5 Hours", 5'400'000},
        {L"1 h 30 min", 5'400'000},
        {L"1 h 30", 5'400'000},
        {L"10:00", 600'000},
        {L"75:30.5", 4'530'500},
        {L"1:02:03", 3'723'000},
        {L"1:23.450", 83'450},
        {L"2 min. 3.500 s", 123'500},
        {L"10:", 600'000},
        {L"1:23.", 83'000},
        {L"", std::nullopt},
        {L"min", std::nullopt},
        {L"10 days", std::nullopt},
        {L"10 min x", std::nullopt},
        {L"1:2:3:4", std::nullopt},
    };
    for (const auto &[text, milliseconds] : cases)
        EXPECT_EQ(parseDuration(text), milliseconds) << XStr(text).ToUTF8();
}
