#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <span>
#include <vector>

// A long adaptive filter that encoding applies after the predictors of all channels. Higher compression
// levels use several.
class AdaptiveFilter
{
public:
    virtual ~AdaptiveFilter() = default;

    // Both process the next values of each channel in place, at most MaxValues at once.
    static constexpr size_t MaxValues = 2048;
    virtual void Encode(std::span<int32_t *const> channels, size_t count) = 0;
    virtual void Decode(std::span<int32_t *const> channels, size_t count) = 0;

    // Whether a sum has exceeded 32 bits. The format defines that it wraps around, but some decoders compute
    // with more bits.
    bool HasOverflowed = false;
};

// Makes the filters of a compression level, in the order of encoding.
std::vector<std::unique_ptr<AdaptiveFilter>> MakeAdaptiveFilters(int level);
