#pragma once

#include "noise_filter.h"

#include <cstddef>
#include <cstdint>

// A trellis sigma-delta modulator: converts each sample of a channel to one bit, with little noise below 20
// kHz. An ordinary modulator chooses each bit alone, which makes its loop unstable in loud audio. This one
// follows the best few sequences of bits ("paths") and decides only after a delay, by their accumulated
// error.
//
// H. Kato, "Trellis Noise-Shaping Converters and 1-bit Digital Audio", AES 112th Convention, 2002. P. Harpe,
// D. Reefman and E. Janssen, "Efficient Trellis-Type Sigma Delta Modulator", AES 114th Convention, 2003.
class Modulator
{
public:
    static constexpr size_t BlockSize = 16;   // samples
    static constexpr size_t Delay = 256;      // samples

    // Takes whole blocks of samples with a full scale of 1. The lowest bit of a byte is its first sample.
    void Modulate(const float *samples, uint8_t *bytes, size_t blocks);

private:
    static constexpr size_t Paths = 8;
    using Floats [[gnu::vector_size(4 * Paths)]] = float;   // one value for each path
    using Integers [[gnu::vector_size(4 * Paths)]] = int32_t;

    static constexpr float PrunedCost = 1e9F;   // marks a path that another one shall replace

    struct alignas(4 * Paths) PathStates {
        Floats Filter[6] = {};   // the states of the noise filter
        // The sums of the squared filtered errors. In the beginning there is only one path, from which the
        // others branch off.
        Floats Costs = {0,          PrunedCost, PrunedCost, PrunedCost,
                        PrunedCost, PrunedCost, PrunedCost, PrunedCost};
        // Lower half: index of the path that this one had branched off from when the block began. Upper half:
        // its bits in this block.
        Integers Histories = {};
    };
    struct Loops;

    uint16_t TakeOldestBits();

    NoiseFilter filter_;
    float level_ = 0;   // peak level of the audio, which decays slowly
    PathStates paths_;
    // For each path the bits of the last blocks, as a ring buffer.
    std::array<std::array<uint16_t, Delay / BlockSize>, Paths> history_ = {};
    size_t oldest_ = 0;   // index in history_
};
