#include "modulator.h"

#include "core/processor.h"

#include <algorithm>
#include <cmath>

// Near full scale, no sequence of bits can follow the audio, and the states of the filter would grow without
// limit. These limits keep the loop stable. They are 1.4 to 4 times the largest states that were measured
// with sines and noise of up to 80 % of full scale (11, 70, 510, 5000 and 65,000), so that they do not act on
// such audio. The first state has no limit, since that would change the level of loud audio.
static constexpr float MaxStates[6] = {1e9F, 16, 100, 840, 7400, 240000};

struct Modulator::Loops {
    static constexpr Integers Numbers = {0, 1, 2, 3, 4, 5, 6, 7};
    static constexpr int32_t NumberMask = Paths - 1;
    static constexpr int32_t FirstBit = 1 << 16;

    // Returns the highest cost. The index of its path replaces the lowest bits of each cost. Positive floats
    // can be compared as integers.
    [[gnu::always_inline]] static inline int32_t FindHighest(Integers &&costs)
    {
        Integers others = __builtin_shufflevector(costs, costs, 4, 5, 6, 7, 0, 1, 2, 3);
        costs = costs > others ? costs : others;
        others = __builtin_shufflevector(costs, costs, 2, 3, 0, 1, 6, 7, 4, 5);
        costs = costs > others ? costs : others;
        others = __builtin_shufflevector(costs, costs, 1, 0, 3, 2, 5, 4, 7, 6);
        costs = costs > others ? costs : others;
        return costs[0];
    }

    template <class Values, class Value>
    [[gnu::always_inline]] static inline void Replace(Values &values, const Integers &where, Value value)
    {
        values = where ? Values{} + value : values;
    }

    VELLUMSONG_WIDE_VECTORS static void ProcessBlock(PathStates &states, const float *samples,
                                                     const float *weights, const float *feedback);
};

// Continues each path with the bit that has the lower cost. If the best of the rejected bits still has a
// lower cost than the worst path, a branch with that bit replaces the worst path.
void Modulator::Loops::ProcessBlock(PathStates &states, const float *samples, const float *weights,
                                    const float *feedback)
{
    auto [s0, s1, s2, s3, s4, s5] = states.Filter;
    Floats costs = states.Costs;
    Integers paths = Numbers;
    for (size_t i = 0; i < BlockSize; ++i) {
        const float sample = std::clamp(samples[i], -1.0F, 1.0F);
        const Floats sum = (weights[5] * s5 + weights[4] * s4) + (weights[3] * s3 + weights[2] * s2) +
                           (weights[1] * s1 + (weights[0] * s0 + sample));
        const Integers isUp = sum >= 0;
        const int32_t bit = FirstBit << i;
        Floats outputs = isUp ? Floats{} + 1 : Floats{} - 1;
        paths |= isUp & bit;
        // The cost of a bit is (sum - output)². For the other bit that is (magnitude + 1)², 4 * magnitude
        // more.
        const Floats magnitude = sum * outputs;
        costs += (magnitude - 1) * (magnitude - 1);
        const Floats otherCosts = costs + 4 * magnitude;

        const int32_t worst = FindHighest((reinterpret_cast<Integers>(costs) & ~NumberMask) | Numbers);
        const int32_t best =
            ~FindHighest(~((reinterpret_cast<Integers>(otherCosts) & ~NumberMask) | Numbers));
        if (best < worst) {
            const int32_t from = best & NumberMask;
            const Integers where = Numbers == (worst & NumberMask);
            for (Floats *state : {&s0, &s1, &s2, &s3, &s4, &s5})
                Replace(*state, where, (*state)[from]);
            Replace(paths, where, paths[from] ^ bit);
            Replace(outputs, where, -outputs[from]);
            Replace(costs, where, otherCosts[from]);
        }

        const Floats in1 = s1, in2 = s3;
        s0 += sample - outputs - feedback[0] * s1;
        s1 += s0;
        s2 += in1 - feedback[1] * s3;
        s3 += s2;
        s4 += in2 - feedback[2] * s5;
        s5 += s4;
    }
    states = {{s0, s1, s2, s3, s4, s5}, costs, paths};
}

void Modulator::Modulate(const float *samples, uint8_t *bytes, size_t blocks)
{
    for (; blocks > 0; --blocks, samples += BlockSize, bytes += BlockSize / 8) {
        level_ = std::max(std::abs(samples[BlockSize / 2]), 0.98F * level_);
        const NoiseFilter::Weights &weights = filter_.WeightsAt(level_);
        Loops::ProcessBlock(paths_, samples, weights.data(), filter_.ResonatorFeedback().data());
        const uint16_t bits = TakeOldestBits();
        bytes[0] = static_cast<uint8_t>(bits);
        bytes[1] = static_cast<uint8_t>(bits >> 8);
    }
}

// Returns the oldest bits of the best path. Paths that differ in these bits are pruned, since they no longer
// fit the output.
uint16_t Modulator::TakeOldestBits()
{
    const auto oldHistory = history_;
    size_t best = 0;
    for (size_t path = 0; path < Paths; ++path) {
        history_[path] = oldHistory[paths_.Histories[path] % Paths];
        if (paths_.Costs[path] < paths_.Costs[best])
            best = path;
    }
    const uint16_t bits = history_[best][oldest_];
    const float lowest = paths_.Costs[best];
    for (size_t path = 0; path < Paths; ++path) {
        const bool isSame = history_[path][oldest_] == bits;
        paths_.Costs[path] = isSame ? paths_.Costs[path] - lowest : PrunedCost;
        history_[path][oldest_] = static_cast<uint16_t>(paths_.Histories[path] >> 16);
        for (size_t i = 0; i < std::size(MaxStates); ++i)
            paths_.Filter[i][path] = std::clamp(paths_.Filter[i][path], -MaxStates[i], MaxStates[i]);
    }
    oldest_ = (oldest_ + 1) % history_[best].size();
    return bits;
}
