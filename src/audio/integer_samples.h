#pragma once

#include <cstddef>
#include <cstdint>

// Integer samples between the form in which files and blocks hold them (8 bits unsigned, or 16, 24 or 32
// bits) and the one that codecs work on: signed numbers of 32 bits, of which the lowest are used.

void UnpackSamples(const uint8_t *packed, size_t count, uint32_t bits, int32_t *values);
void PackSamples(const int32_t *values, size_t count, uint32_t bits, uint8_t *packed);
