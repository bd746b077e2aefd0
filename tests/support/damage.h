#pragma once

#include "core/memory.h"

#include <algorithm>
#include <cstddef>
#include <random>

// Returns the file with random damage, as after a disk error or an incomplete download: some bytes are
// changed, some are missing, and the end may be truncated.
inline XMem Damaged(XMem file, std::mt19937 &random)
{
    const auto below = [&](size_t count) {
        return std::uniform_int_distribution<size_t>(0, count - 1)(random);
    };
    // Half of the changes are in the header, because it contains sizes.
    const auto place = [&] { return below(below(2) ? file.size() : std::min<size_t>(file.size(), 100)); };
    for (size_t left = below(8); left > 0 && !file.empty(); --left)
        file[place()] = static_cast<uint8_t>(below(3) ? below(256) : 255 * below(2));
    if (!file.empty() && below(4) == 0) {
        const size_t from = place();
        const size_t count = std::min(below(64), file.size() - from);
        file.erase(file.begin() + static_cast<ptrdiff_t>(from),
                   file.begin() + static_cast<ptrdiff_t>(from + count));
    }
    if (!file.empty() && below(4) == 0)
        file.resize(below(file.size()));
    return file;
}
