#include "modulator.h"

#include "core/processor.h"

#include <algorithm>
#include <cmath>

// Audio that no bits can follow would make the filter swing ever higher. Within these limits it forgets what
// can't be mended any more. The first state stays free, so that the level is right even at full scale.
static constexpr float Limits[6] = {1e9F, 16, 100, 840, 7400, 240000};

struct Modulator::Loops {
    static constexpr Integers Numbers = {0, 1, 2, 3, 4, 5, 6, 7};
    static constexpr int32_t NumberMask = Paths - 1;
    static constexpr int32_t FirstBit = 1 << 16;

    // The highest cost, with the number of its path in place of the lowest bits: positive numbers compare
    // like integers.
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

    VELLUMSONG_WIDE_VECTORS static void Advance(Front &front, const float *samples, const float *weights,
                                                const float *pulls);
};

// Every path goes on with the bit that costs less. Where the other bit of one still costs less than the worst
// of all, it takes that one's place.
void Modulator::Loops::Advance(Front &front, const float *samples, const float *weights, const float *pulls)
{
    auto [s0, s1, s2, s3, s4, s5] = front.States;
    Floats costs = front.Costs;
    Integers paths = Numbers;
    for (size_t i = 0; i < Block; ++i) {
        const float sample = std::clamp(samples[i], -1.0F, 1.0F);
        const Floats sum = (weights[5] * s5 + weights[4] * s4) + (weights[3] * s3 + weights[2] * s2) +
                           (weights[1] * s1 + (weights[0] * s0 + sample));
        const Integers isUp = sum >= 0;
        const int32_t bit = FirstBit << i;
        Floats outputs = isUp ? Floats{} + 1 : Floats{} - 1;
        paths |= isUp & bit;
        const Floats size = sum * outputs;
        costs += (size - 1) * (size - 1);
        const Floats otherCosts = costs + 4 * size;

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
        s0 += sample - outputs - pulls[0] * s1;
        s1 += s0;
        s2 += in1 - pulls[1] * s3;
        s3 += s2;
        s4 += in2 - pulls[2] * s5;
        s5 += s4;
    }
    front = {{s0, s1, s2, s3, s4, s5}, costs, paths};
}

void Modulator::Modulate(const float *samples, uint8_t *bytes, size_t blocks)
{
    for (; blocks > 0; --blocks, samples += Block, bytes += Block / 8) {
        level_ = std::max(std::abs(samples[Block / 2]), 0.98F * level_);
        const NoiseFilter::Weights &weights = filter_.WeightsAt(level_);
        Loops::Advance(front_, samples, weights.data(), filter_.Pulls().data());
        const uint16_t bits = Settle();
        bytes[0] = static_cast<uint8_t>(bits);
        bytes[1] = static_cast<uint8_t>(bits >> 8);
    }
}

// Gives the oldest bits of the best path, and leaves the paths that began with others.
uint16_t Modulator::Settle()
{
    const auto past = past_;
    size_t best = 0;
    for (size_t path = 0; path < Paths; ++path) {
        past_[path] = past[front_.Histories[path] % Paths];
        if (front_.Costs[path] < front_.Costs[best])
            best = path;
    }
    const uint16_t bits = past_[best][oldest_];
    const float lowest = front_.Costs[best];
    for (size_t path = 0; path < Paths; ++path) {
        const bool isSame = past_[path][oldest_] == bits;
        front_.Costs[path] = isSame ? front_.Costs[path] - lowest : PrunedCost;
        past_[path][oldest_] = static_cast<uint16_t>(front_.Histories[path] >> 16);
        for (size_t i = 0; i < std::size(Limits); ++i)
            front_.States[i][path] = std::clamp(front_.States[i][path], -Limits[i], Limits[i]);
    }
    oldest_ = (oldest_ + 1) % past_[best].size();
    return bits;
}
