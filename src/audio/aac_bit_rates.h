#pragma once

#include <cstdint>

// Estimates the bit rates for the quality settings of the AAC encoders, in kbit/s.

// Returns the bit rate for the modes 1 to 5 of an audio object type: 2 for AAC-LC, 5 for HE-AAC, 29 for
// HE-AAC v2. Returns 0 if the type doesn't have the mode.
uint32_t AACModeBitRate(int64_t objectType, int64_t mode, uint32_t channels);

// Returns the bit rate of two channels for the qualities 0 to 127.
enum class AACFormat { LC, HE, HEv2 };
uint32_t AACQualityBitRate(uint32_t quality, AACFormat format);
