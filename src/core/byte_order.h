#pragma once

#include "core/memory.h"

#include <cstddef>

// Read and write integers of any size in a given byte order. The caller must have checked that enough bytes
// are available.

template <class Number = uint32_t>
Number ReadLittleEndian(const uint8_t *bytes, size_t size = sizeof(Number))
{
    uint64_t value = 0;
    while (size-- > 0)
        value = value << 8 | bytes[size];
    return static_cast<Number>(value);
}

template <class Number = uint32_t>
Number ReadBigEndian(const uint8_t *bytes, size_t size = sizeof(Number))
{
    uint64_t value = 0;
    for (size_t i = 0; i < size; ++i)
        value = value << 8 | bytes[i];
    return static_cast<Number>(value);
}

inline void AppendLittleEndian(XMem &out, uint64_t value, size_t size = 4)
{
    for (; size > 0; --size, value >>= 8)
        out.push_back(static_cast<uint8_t>(value));
}

inline void AppendBigEndian(XMem &out, uint64_t value, size_t size = 4)
{
    while (size-- > 0)
        out.push_back(static_cast<uint8_t>(value >> 8 * size));
}
