#pragma once

#include "audio/wave_format.h"

// For audio that is written to a pipe, whose length is not known yet.
constexpr uint64_t UnknownSoundSize = UINT64_MAX;

// Makes the header of a WAV file. Audio of more than 4 GiB requires isLarge, which is also valid for less.
XMem MakeWaveHeader(XWaveFormat format, uint64_t soundSize, bool isLarge = false);
