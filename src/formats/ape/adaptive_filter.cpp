/*
 * Predicts each sample from the ones before it with integer weights that adapt by sign, and either
 * subtracts the prediction (encoding) or adds it back (decoding). Both directions feed a Channel
 * the same samples and outputs, so its weights stay in step; a change to the arithmetic of one
 * must hold for the other. Within a block, positions count from the block's start, after the
 * history kept from earlier blocks. FilterOf runs a whole block and then moves that history back.
 */
#include "formats/ape/adaptive_filter.h"

#include "core/processor.h"
#include "formats/ape/predictor.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <limits>

namespace
{

// The state of the filter for one channel. The oldest values come first. New ones are appended; MoveBack then
// discards the oldest.
template <size_t Taps, int Shift>
class Channel
{
public:
    void Remember(int32_t value, size_t at)
    {
        const int32_t size = std::abs(value);
        // The step grows with the size relative to the running average, which is updated only
        // afterwards. With an average of 160, a size of 500 gives 4 (above 480), 300 gives 2
        // (above 213) and 200 gives 1.
        const int32_t step = size > 3 * average_ ? 4 : size > 4 * average_ / 3 ? 2 : 1;
        average_ += (size - average_) / 16;
        steps_[Taps + 1 + at] = static_cast<int16_t>(SignOf(value) * step);
        inputs_[Taps + at] = static_cast<int16_t>(std::clamp(value, -32768, 32767));
    }

    // Adapts the weights by the sign of the last output, and predicts the next value.
    int32_t Predict(size_t at, bool &hasOverflowed)
    {
        constexpr size_t older = Taps - std::size(StepFactors);
        int16_t *__restrict const weights = weights_;
        const int16_t *__restrict const steps = steps_ + at;
        const int16_t *__restrict const inputs = inputs_ + at;

        int32_t sum = 0;
        for (size_t i = 0; i < older; ++i) {
            // The sum is stored back into 16 bits, so a weight wraps around rather than saturates.
            weights[i] += sign_ * steps[i];
            sum += weights[i] * inputs[i];
        }
        int32_t newest = 0;
        // The last 16 taps have their own loop because of the factors. With 16 taps, the loop
        // above does nothing.
        for (size_t i = 0; i < std::size(StepFactors); ++i) {
            weights[older + i] += static_cast<int16_t>(sign_ * StepFactors[i]) * steps[older + i];
            newest += weights[older + i] * inputs[older + i];
        }
        sum += newest;
        // Adding half before the shift rounds to the nearest integer: with a shift of 10, a sum of
        // 1536 gives (1536 + 512) >> 10 = 2.
        constexpr int32_t half = 1 << (Shift - 1);
        hasOverflowed |= sum > std::numeric_limits<int32_t>::max() - half;
        return (sum + half) >> Shift;
    }

    // Takes the difference that is stored, not the sample, since that is what both directions
    // know.
    void Learn(int32_t output) { sign_ = static_cast<int16_t>(SignOf(output)); }

    // Keeps one step more than inputs because of their delay. The ranges can overlap, hence
    // memmove.
    void MoveBack(size_t count)
    {
        memmove(inputs_, inputs_ + count, Taps * sizeof *inputs_);
        memmove(steps_, steps_ + count, (Taps + 1) * sizeof *steps_);
    }

private:
    // The weights of the newest values change faster.
    static constexpr int16_t StepFactors[16] = {1, 1, 1, 1, 1, 1, 1, 1, 2, 2, 2, 2, 2, 2, 4, 8};

    alignas(64) int16_t weights_[Taps] = {};
    alignas(64) int16_t inputs_[Taps + AdaptiveFilter::MaxValues] = {};
    // Delayed by one value against the inputs, since weights are adapted after they were used.
    alignas(64) int16_t steps_[Taps + AdaptiveFilter::MaxValues + 1] = {};
    int32_t average_ = 0;
    int16_t sign_ = 0;
};

template <size_t Taps, int Shift>
VELLUMSONG_WIDE_VECTORS void EncodeAll(Channel<Taps, Shift> *filters, std::span<int32_t *const> channels,
                                       size_t count, bool &hasOverflowed)
{
    // All samples are known here, so they can be remembered in advance; Predict(i) reads only
    // those before i. This must precede the next loop, which overwrites them.
    for (size_t c = 0; c < channels.size(); ++c)
        for (size_t i = 0; i < count; ++i)
            filters[c].Remember(channels[c][i], i);
    for (size_t i = 0; i < count; ++i)
        for (size_t c = 0; c < channels.size(); ++c) {
            int32_t &value = channels[c][i];
            value -= filters[c].Predict(i, hasOverflowed);
            filters[c].Learn(value);
        }
}

template <size_t Taps, int Shift>
VELLUMSONG_WIDE_VECTORS void DecodeAll(Channel<Taps, Shift> *filters, std::span<int32_t *const> channels,
                                       size_t count, bool &hasOverflowed)
{
    for (size_t i = 0; i < count; ++i)
        for (size_t c = 0; c < channels.size(); ++c) {
            int32_t &value = channels[c][i];
            // Learn needs the difference, which the next line replaces by the sample. The sample
            // can be remembered only now, before the prediction at i + 1 reads it.
            const int32_t output = value;
            value += filters[c].Predict(i, hasOverflowed);
            filters[c].Learn(output);
            filters[c].Remember(value, i);
        }
}

template <size_t Taps, int Shift>
class FilterOf final : public AdaptiveFilter
{
public:
    void Encode(std::span<int32_t *const> channels, size_t count) override
    {
        Run(EncodeAll<Taps, Shift>, channels, count);
    }
    void Decode(std::span<int32_t *const> channels, size_t count) override
    {
        Run(DecodeAll<Taps, Shift>, channels, count);
    }

private:
    template <class Loop>
    void Run(Loop loop, std::span<int32_t *const> channels, size_t count)
    {
        loop(filters_, channels, count, HasOverflowed);
        for (auto &filter : filters_)
            filter.MoveBack(count);
    }

    // One for each channel, so at most two channels can be passed.
    Channel<Taps, Shift> filters_[2];
};

}   // namespace

// Level 5000 gives filters of 1280, 256 and 16 taps, 4000 gives 256 and 32, 3000 gives 64, 2000
// gives 16, and 1000 gives none.
std::vector<std::unique_ptr<AdaptiveFilter>> MakeAdaptiveFilters(int level)
{
    std::vector<std::unique_ptr<AdaptiveFilter>> filters;
    if (level >= 5000)
        filters.push_back(std::make_unique<FilterOf<1280, 15>>());
    if (level >= 4000)
        filters.push_back(std::make_unique<FilterOf<256, 13>>());
    if (level == 4000)
        filters.push_back(std::make_unique<FilterOf<32, 10>>());
    if (level == 3000)
        filters.push_back(std::make_unique<FilterOf<64, 11>>());
    if (level == 2000 || level == 5000)
        filters.push_back(std::make_unique<FilterOf<16, 11>>());
    return filters;
}
