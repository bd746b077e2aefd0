/*
 * Reads the clocks of the system and converts FILETIME values to local time and text.
 */
#include "core/clock.h"

#include <chrono>

using namespace std::chrono;

uint64_t GetTimeTicks()
{
    return FileTimeFromUnix(time(nullptr));
}

uint64_t GetTimeMs64()
{
    return duration_cast<milliseconds>(system_clock::now().time_since_epoch()).count();
}

// The value wraps around after about 49.7 days. An unsigned 32-bit difference of two values stays
// right across one overflow.
uint32_t GetTickCountMs()
{
    return static_cast<uint32_t>(duration_cast<milliseconds>(steady_clock::now().time_since_epoch()).count());
}

static std::tm ToLocalTime(time_t seconds)
{
    std::tm result = {};
    localtime_r(&seconds, &result);
    return result;
}

std::tm LocalTimeNow()
{
    return ToLocalTime(time(nullptr));
}

std::tm FileTimeToLocalTm(uint64_t fileTime)
{
    const auto sinceUnix = static_cast<int64_t>(fileTime - FileTimeFromUnix(0));
    // Adding half a second before the division rounds to the nearest one: 0.6 s is 6,000,000
    // units, and 11,000,000 / 10,000,000 gives 1.
    return ToLocalTime((sinceUnix + 5000000) / 10000000);
}

XStr FormatDate(const std::tm &time)
{
    return XStr::Printf(L"%04u-%02u-%02u", time.tm_year + 1900, time.tm_mon + 1, time.tm_mday);
}

XStr FormatTime(const std::tm &time)
{
    return XStr::Printf(L"%02u:%02u:%02u", time.tm_hour, time.tm_min, time.tm_sec);
}
