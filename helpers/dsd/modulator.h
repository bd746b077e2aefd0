#pragma once

#include "noise_filter.h"

#include <cstddef>
#include <cstdint>

// A trellis sigma-delta modulator: makes one bit of each sample of a channel, so that the bits follow the
// audio up to 20 kHz. It keeps several candidate paths, and takes the bits of the one with the least error
// some time later: the choice that looks best for a single bit may make the loop unstable in loud audio.
class Modulator
{
public:
    static constexpr size_t Block = 16;    // samples
    static constexpr size_t Delay = 256;   // so many later come the bits

    // Samples of full scale 1, in whole blocks. The first bit of a byte is its lowest.
    void Modulate(const float *samples, uint8_t *bytes, size_t blocks);

private:
    static constexpr size_t Paths = 8;
    using Floats [[gnu::vector_size(4 * Paths)]] = float;   // one for each path
    using Integers [[gnu::vector_size(4 * Paths)]] = int32_t;

    static constexpr float PrunedCost = 1e9F;   // of a path that is to be dropped

    struct alignas(4 * Paths) Front {
        Floats States[6] = {};   // of the noise filter
        // The squares of what it said. There is one path at first; the others branch off.
        Floats Costs = {0,          PrunedCost, PrunedCost, PrunedCost,
                        PrunedCost, PrunedCost, PrunedCost, PrunedCost};
        Integers Histories = {};   // the path that this one comes from, and its bits since then
    };
    struct Loops;

    uint16_t Settle();

    NoiseFilter filter_;
    float level_ = 0;   // of the audio lately
    Front front_;
    std::array<std::array<uint16_t, Delay / Block>, Paths> past_ = {};   // bits of each path
    size_t oldest_ = 0;
};
