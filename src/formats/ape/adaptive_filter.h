#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <span>
#include <vector>

// A long adaptive filter behind the predictors of all channels. The higher levels run several.
class AdaptiveFilter
{
public:
    virtual ~AdaptiveFilter() = default;

    // Both work in place on the next values of every channel.
    static constexpr size_t MostValues = 2048;
    virtual void Encode(std::span<int32_t *const> channels, size_t count) = 0;
    virtual void Decode(std::span<int32_t *const> channels, size_t count) = 0;

    // Whether a sum has left 32 bits. It wraps in the format, but not in every decoder.
    bool HasWrapped = false;
};

// The filters of a compression level, in the order of encoding.
std::vector<std::unique_ptr<AdaptiveFilter>> MakeAdaptiveFilters(int level);
