#pragma once

#include <cstddef>
#include <cstdint>

// Converts samples of 16, 24, 32 or 64 bits between big and little endian, and samples of 8 bits between
// signed and unsigned. "from" and "to" may be equal.
void SwapSampleBytes(const uint8_t *from, uint8_t *to, size_t bytes, uint32_t bits);
