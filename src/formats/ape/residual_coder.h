#pragma once

#include "formats/ape/range_coder.h"

#include <algorithm>
#include <array>

// Encodes the residuals of one channel. Each is divided by a pivot, which follows the average size of the
// residuals. The quotient is encoded with fixed probabilities, the remainder with equal ones.
class ResidualCoder
{
public:
    static constexpr size_t MaxPuts = 5;   // calls of RangeEncoder::Put for one residual

    void Encode(int32_t residual, RangeEncoder &encoder)
    {
        const auto doubled = static_cast<uint32_t>(residual) << 1;
        const uint32_t value = residual > 0 ? doubled - 1 : -doubled;
        const uint32_t pivot = Pivot();
        const uint32_t quotient = value / pivot;
        const uint32_t remainder = value % pivot;
        Adapt(value);

        const uint32_t symbol = std::min(quotient, Escape);
        encoder.Put(Starts[symbol], Starts[symbol + 1] - Starts[symbol], Total);
        if (symbol == Escape) {
            encoder.Put(quotient >> 16, 1, Total);
            encoder.Put(quotient & 0xffff, 1, Total);
        }
        const int low = LowBits(pivot);
        if (low == 0)
            return encoder.Put(remainder, 1, pivot);
        encoder.Put(remainder >> low, 1, (pivot >> low) + 1);
        encoder.Put(remainder & ((1u << low) - 1), 1, 1u << low);
    }

    int32_t Decode(RangeDecoder &decoder)
    {
        const uint32_t number = std::min(decoder.Peek(Total), Total - 1);
        uint32_t quotient = FirstSymbols[number / TableStep];
        while (Starts[quotient + 1] <= number)
            ++quotient;
        decoder.Take(Starts[quotient], Starts[quotient + 1] - Starts[quotient]);
        if (quotient == Escape) {
            quotient = TakeNumber(decoder, Total) << 16;
            quotient |= TakeNumber(decoder, Total);
        }
        const uint32_t pivot = Pivot();
        const int low = LowBits(pivot);
        uint32_t remainder;
        if (low == 0) {
            remainder = TakeNumber(decoder, pivot);
        } else {
            remainder = TakeNumber(decoder, (pivot >> low) + 1) << low;
            remainder |= TakeNumber(decoder, 1u << low);
        }
        const uint32_t value = quotient * pivot + remainder;
        Adapt(value);
        return static_cast<int32_t>(value & 1 ? (value >> 1) + 1 : -(value >> 1));
    }

private:
    static constexpr uint32_t Total = 65536;
    static constexpr uint32_t Escape = 63;
    static constexpr uint32_t TableStep = 64;

    // The start of each quotient's interval. Its length is the probability of the quotient, in parts of
    // Total.
    static constexpr auto Starts = [] {
        std::array<uint32_t, Escape + 2> starts = {0,     19578, 36160, 48417, 56323, 60899, 63265,
                                                   64435, 64971, 65232, 65351, 65416, 65447, 65466,
                                                   65476, 65482, 65485, 65488, 65490, 65491};
        for (uint32_t i = 20; i < starts.size(); ++i)
            starts[i] = 65472 + i;
        return starts;
    }();

    // Speeds up the search for a quotient: the first one whose interval reaches into each range of TableStep
    // numbers.
    static constexpr auto FirstSymbols = [] {
        std::array<uint8_t, Total / TableStep> symbols = {};
        uint8_t symbol = 0;
        for (uint32_t i = 0; i < symbols.size(); ++i) {
            while (Starts[symbol + 1] <= i * TableStep)
                ++symbol;
            symbols[i] = symbol;
        }
        return symbols;
    }();

    static uint32_t TakeNumber(RangeDecoder &decoder, uint32_t total)
    {
        const uint32_t number = std::min(decoder.Peek(total), total - 1);
        decoder.Take(number, 1);
        return number;
    }

    uint32_t Pivot() const { return std::max(average_ / 32, 1u); }
    void Adapt(uint32_t value) { average_ += (value + 1) / 2 - (average_ + 16) / 32; }

    // The range coder supports totals up to 65536. For larger pivots, this number of low bits is encoded
    // separately.
    static int LowBits(uint32_t pivot) { return std::max(0, 16 - std::countl_zero(pivot)); }

    uint32_t average_ = 16384;
};
