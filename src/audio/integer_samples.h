#pragma once

#include "audio/wave_format.h"

// Convert integer samples between the format of files and blocks (8 bits unsigned, or 16, 24 or 32 bits
// signed) and that of codecs (signed 32-bit numbers that use only the lowest bits).

void UnpackSamples(const uint8_t *packed, size_t count, uint32_t bits, int32_t *values);
void PackSamples(const int32_t *values, size_t count, uint32_t bits, uint8_t *packed);

// Returns whether all bits beyond the format's valid ones are 0.
bool HaveEmptyBits(const uint8_t *packed, size_t count, const XWaveFormat &format);
// Rounds the samples to the valid bits of the format, and sets the other bits to 0.
void RoundToValidBits(uint8_t *packed, size_t count, const XWaveFormat &format);
