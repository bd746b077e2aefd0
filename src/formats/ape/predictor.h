#pragma once

#include <cstddef>
#include <cstdint>

enum class Direction { Encode, Decode };

constexpr int32_t SignOf(int32_t value)
{
    return (value > 0) - (value < 0);
}

// Predicts the samples of one channel from its own past and from the other channel.
class Predictor
{
public:
    // Encode converts a sample to its residual, the difference to the prediction. Decode converts it back.
    // "other" is the newest sample of the other channel that a decoder knows at this point.
    template <Direction direction>
    int32_t Next(int32_t value, int32_t other)
    {
        other_.Push(other - Decay(lastOther_));
        lastOther_ = other;
        const int32_t prediction = (own_.Sum() + (other_.Sum() >> 1)) >> 10;

        int32_t residual, filtered;
        if constexpr (direction == Direction::Encode) {
            filtered = value - Decay(last_);
            residual = filtered - prediction;
            last_ = value;
        } else {
            residual = value;
            filtered = residual + prediction;
            last_ = filtered + Decay(last_);
        }
        own_.Adapt(SignOf(residual));
        other_.Adapt(SignOf(residual));
        own_.Push(filtered);
        return direction == Direction::Encode ? residual : last_;
    }

private:
    static int32_t Decay(int32_t last) { return (31 * last) >> 5; }

    // The newest value of a signal and the differences between the newest ones, with adaptive weights.
    template <size_t Count>
    struct Terms {
        int32_t Weights[Count];
        int32_t Values[Count] = {};
        int32_t Signs[Count] = {};

        void Push(int32_t value)
        {
            for (size_t i = Count - 1; i > 1; --i) {
                Values[i] = Values[i - 1];
                Signs[i] = Signs[i - 1];
            }
            Values[1] = value - Values[0];
            Signs[1] = SignOf(Values[1]);
            Values[0] = value;
            Signs[0] = SignOf(value);
        }
        int32_t Sum() const
        {
            int32_t sum = 0;
            for (size_t i = 0; i < Count; ++i)
                sum += Values[i] * Weights[i];
            return sum;
        }
        void Adapt(int32_t sign)
        {
            for (size_t i = 0; i < Count; ++i)
                Weights[i] += Signs[i] * sign;
        }
    };

    Terms<4> own_{{360, 317, -109, 98}};
    Terms<5> other_{{0, 0, 0, 0, 0}};
    int32_t last_ = 0;
    int32_t lastOther_ = 0;
};
