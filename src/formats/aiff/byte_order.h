#pragma once

#include <cstddef>
#include <cstdint>

// Turns big-endian samples of 16, 24, 32 or 64 bits into little-endian ones and back, and signed ones of 8
// bits into unsigned ones and back. Both places may be the same.
void SwapSampleBytes(const uint8_t *from, uint8_t *to, size_t bytes, uint32_t bits);
