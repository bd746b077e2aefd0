#pragma once

#include "core/text.h"

#include <ctime>

// Times as the engine stores them: FILETIME, ticks of 100 ns since 1601-01-01 UTC, in whole seconds.
constexpr uint64_t FileTimeFromUnix(int64_t seconds)
{
    return static_cast<uint64_t>(seconds * 10000000 + 116444736000000000);
}
