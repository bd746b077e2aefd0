#pragma once

#include "audio/wave_format.h"

// Returns the speakers that Apple Lossless defines for this number of channels, as a channel mask.
inline uint32_t LosslessSpeakers(uint16_t channels)
{
    constexpr uint32_t frontAndRearCentre = 0x107;
    return channels == 4 ? frontAndRearCentre : DefaultChannelMask(channels);
}
