#pragma once

#include "core/text/text.h"

// Random numbers without cryptographic strength, for dither noise and serial numbers of streams.
class XRandom
{
public:
    // Returns a number from 0 to range - 1, or any 32-bit number if range is 0.
    static uint32_t Next(uint32_t range = 0);
};

// Returns 32 upper-case hexadecimal digits that are unique and can't be predicted.
XStr MakeRandomHexId();
