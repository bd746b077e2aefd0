#pragma once

#include <cstddef>
#include <cstdint>

// Converts a channel index of the engine to that of Vorbis and Opus streams, where the centre comes between
// left and right, and the LFE channel last.
inline size_t OggChannel(size_t channels, size_t channel)
{
    constexpr uint8_t indexes[][8] = {
        {0, 2, 1},          {0, 1, 2, 3},          {0, 2, 1, 3, 4},
        {0, 2, 1, 5, 3, 4}, {0, 2, 1, 6, 3, 4, 5}, {0, 2, 1, 7, 5, 6, 3, 4},
    };
    return channels >= 3 && channels <= 8 ? indexes[channels - 3][channel] : channel;
}
