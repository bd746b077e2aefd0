#pragma once

#include <bit>
#include <cstdint>
#include <string_view>

// Whether two identifiers of the same length differ by one bit. Damage often changes a single bit of a file,
// so such an identifier is a damaged one.
inline bool DifferByOneBit(std::string_view one, std::string_view other)
{
    int bits = one.size() == other.size() ? 0 : 2;
    for (size_t i = 0; bits < 2 && i < one.size(); ++i)
        bits += std::popcount(static_cast<uint8_t>(one[i] ^ other[i]));
    return bits == 1;
}
