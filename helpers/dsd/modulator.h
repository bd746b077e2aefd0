#pragma once

#include "noise_filter.h"

#include <cstddef>
#include <cstdint>

// Makes one bit of each sample of a channel, so that the sum of the bits follows the sound up to 20 kHz. It
// goes several ways at once, and takes the bits of the one with the least error some time later: what looks
// best for a single bit may leave no way out in loud sound.
class Modulator
{
public:
    static constexpr size_t Block = 16;    // samples
    static constexpr size_t Delay = 256;   // so many later come the bits

    // Samples of full scale 1, in whole blocks. The first bit of a byte is its lowest.
    void Modulate(const float *samples, uint8_t *bytes, size_t blocks);

private:
    static constexpr size_t Ways = 8;
    using Floats [[gnu::vector_size(4 * Ways)]] = float;   // one for each way
    using Integers [[gnu::vector_size(4 * Ways)]] = int32_t;

    static constexpr float Hopeless = 1e9F;   // what a way costs that is to be left

    struct alignas(4 * Ways) Front {
        Floats States[6] = {};   // of the noise filter
        // The squares of what it said. There is one way at first; the others branch off.
        Floats Costs = {0, Hopeless, Hopeless, Hopeless, Hopeless, Hopeless, Hopeless, Hopeless};
        Integers Paths = {};   // the way that this one comes from, and its bits since then
    };
    struct Loops;

    uint16_t Settle();

    NoiseFilter filter_;
    float level_ = 0;   // of the sound lately
    Front front_;
    std::array<std::array<uint16_t, Delay / Block>, Ways> past_ = {};   // bits of each way
    size_t oldest_ = 0;
};
