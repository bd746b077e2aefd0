#pragma once

#include "core/text/text.h"

// Random numbers without secrets: dither noise, serial numbers of streams.
class XRandom
{
public:
    // A number below the range; any 32 bits when the range is 0.
    static uint32_t Next(uint32_t range = 0);
};

// 32 upper-case hexadecimal digits that nobody can guess, different each time.
XStr MakeRandomHexId();
