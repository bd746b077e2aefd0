#pragma once

#include <array>

// Weighs the error of one-bit audio: much in the band of hearing, where the error disappears, and ever less
// above it. The filter is a row of three resonators; what it says of the error is a sum of their six states.
class NoiseFilter
{
public:
    using Weights = std::array<float, 6>;

    NoiseFilter();

    // How strongly each resonator is pulled back, which sets its frequency.
    const std::array<float, 3> &Pulls() const { return pulls_; }
    // Of the states, for audio of that level. Near full scale nearly all bits are the same and few are left
    // to correct an error: there the filter asks for less.
    const Weights &WeightsAt(float level) const;

private:
    std::array<float, 3> pulls_;
    std::array<Weights, 33> weights_;
};
