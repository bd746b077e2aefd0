/*
 * Checks that file times, counted in steps of 100 ns since 1601, become local times rounded to
 * seconds, and that random numbers reach every value below their limit.
 */
#include "core/clock.h"
#include "core/random.h"
#include "support/environment.h"
#include "support/print_text.h"

#include <gtest/gtest.h>

#include <set>

TEST(Clock, ConvertsFileTimesToLocalTime)
{
    // In POSIX zones the sign is reversed: CET-1 is one hour ahead of UTC.
    const EnvironmentChange zone("TZ", "CET-1");
    tzset();
    const uint64_t fileTime = FileTimeFromUnix(1709251509);   // 2024-03-01 00:05:09 UTC
    EXPECT_EQ(FormatDate(FileTimeToLocalTm(fileTime)), L"2024-03-01");
    EXPECT_EQ(FormatTime(FileTimeToLocalTm(fileTime)), L"01:05:09");
    // 6000000 steps are 0.6 s and round up; 0.4 s round down.
    EXPECT_EQ(FormatTime(FileTimeToLocalTm(fileTime + 6000000)), L"01:05:10");
    EXPECT_EQ(FormatTime(FileTimeToLocalTm(fileTime + 4000000)), L"01:05:09");
    EXPECT_EQ(FileTimeFromUnix(-11644473600), 0u);
}

TEST(Random, StaysBelowItsLimit)
{
    std::set<uint32_t> numbers;
    for (int i = 0; i < 1000; ++i)
        numbers.insert(XRandom::Next(37));
    EXPECT_EQ(numbers.size(), 37u);
    EXPECT_EQ(*numbers.rbegin(), 36u);
    EXPECT_EQ(XRandom::Next(1), 0u);
    EXPECT_EQ(MakeRandomHexId().Length(), 32);
    EXPECT_FALSE(MakeRandomHexId() == MakeRandomHexId());
}
