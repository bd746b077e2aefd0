#pragma once

#include "audio/wave_format.h"

// Returns the speakers that Apple Lossless defines for this number of channels, as a channel mask.
inline uint32_t LosslessSpeakers(uint16_t channels)
{
    constexpr uint32_t withRearCentre = 0x107, withLeftAndRightOfCentre = 0xFF;
    return channels == 4   ? withRearCentre
           : channels == 8 ? withLeftAndRightOfCentre
                           : DefaultChannelMask(channels);
}
