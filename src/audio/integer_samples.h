#pragma once

#include "audio/wave_format.h"

// Integer samples between the form in which files and blocks hold them (8 bits unsigned, or 16, 24 or 32
// bits) and the one that codecs work on: signed numbers of 32 bits, of which the lowest are used.

void UnpackSamples(const uint8_t *packed, size_t count, uint32_t bits, int32_t *values);
void PackSamples(const int32_t *values, size_t count, uint32_t bits, uint8_t *packed);

// Whether all bits are 0 that the format does not count as valid.
bool HaveEmptyBits(const uint8_t *packed, size_t count, const XWaveFormat &format);
// Makes them 0 and the samples the nearest ones that have valid bits only.
void RoundToValidBits(uint8_t *packed, size_t count, const XWaveFormat &format);
