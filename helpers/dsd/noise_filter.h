#pragma once

#include <array>

// The loop filter of the modulator: amplifies the error in the audible band, so that the loop suppresses it
// there. It is a cascade of three resonators, and its output is the weighted sum of their six states (the
// "CRFF" structure in R. Schreier and G. C. Temes, Understanding Delta-Sigma Data Converters, 2005).
class NoiseFilter
{
public:
    using Weights = std::array<float, 6>;

    NoiseFilter();

    // The feedback coefficient of each resonator, which sets its frequency.
    const std::array<float, 3> &ResonatorFeedback() const { return feedback_; }
    // The weights of the states for audio of that level. Near full scale nearly all bits are the same, and
    // few remain to correct errors. The filter is weaker there, to keep the loop stable.
    const Weights &WeightsAt(float level) const;

private:
    std::array<float, 3> feedback_;
    std::array<Weights, 33> weights_;   // from the strongest filter to the weakest
};
