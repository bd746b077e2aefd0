#pragma once

#include "audio/wave_format.h"

// Properties of audio as the user reads them, in the units that the settings choose. Usual values carry a
// hint to the medium that made them usual, such as 44.1 kHz  (CD).
XStr FormatSampleRate(int64_t hertz);
XStr FormatChannels(int64_t count);
XStr FormatBitRate(int64_t bitsPerSecond, int64_t channels, int64_t sampleRate);   // the last two may be 0

// The speakers that the channels belong to, in their order. Empty when nobody knows.
XStr FormatSpeakers(const XWaveFormat &format);
