#pragma once

#include "core/text/text.h"

#include <ctime>

// Times are stored as FILETIME: units of 100 ns since 1601-01-01 UTC, rounded to whole seconds.
constexpr uint64_t FileTimeFromUnix(int64_t seconds)
{
    return static_cast<uint64_t>(seconds * 10000000 + 116444736000000000);
}

uint64_t GetTimeTicks();     // the current time as FILETIME
uint64_t GetTimeMs64();      // milliseconds since 1970
uint32_t GetTickCountMs();   // to measure intervals only: it overflows, and ignores changes of the clock

std::tm LocalTimeNow();
std::tm FileTimeToLocalTm(uint64_t fileTime);   // rounded to the nearest second
XStr FormatDate(const std::tm &time);           // 2024-03-01
XStr FormatTime(const std::tm &time);           // 07:05:09
