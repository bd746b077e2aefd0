#pragma once

#include <cstdint>

// What the quality settings of the AAC encoders come to, in kbit/s.

// Modes 1 to 5 of an audio object type: 2 for AAC-LC, 5 for HE-AAC, 29 for its second version. 0 for a mode
// that the type doesn't have.
uint32_t AACModeBitRate(int64_t objectType, int64_t mode, uint32_t channels);

// Qualities 0 to 127, for two channels.
enum class AACFormat { LC, HE, HEv2 };
uint32_t AACQualityBitRate(uint32_t quality, AACFormat format);
