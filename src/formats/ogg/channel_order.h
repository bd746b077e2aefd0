#pragma once

#include <cstddef>
#include <cstdint>

// Vorbis and Opus streams have their channels in an order of their own: the centre between left and right,
// the subwoofer last. Gives the place that the engine's channel has there.
inline size_t OggChannel(size_t channels, size_t channel)
{
    constexpr uint8_t places[][8] = {
        {0, 2, 1},          {0, 1, 2, 3},          {0, 2, 1, 3, 4},
        {0, 2, 1, 5, 3, 4}, {0, 2, 1, 6, 3, 4, 5}, {0, 2, 1, 7, 5, 6, 3, 4},
    };
    return channels >= 3 && channels <= 8 ? places[channels - 3][channel] : channel;
}
