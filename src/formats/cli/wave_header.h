#pragma once

#include "audio/wave_format.h"

// Audio whose length nobody knows yet, on its way through a pipe.
constexpr uint64_t UnknownSoundSize = UINT64_MAX;

// What stands before the samples of a WAV file. Audio of more than 4 GiB needs the large header, which can
// stand before less, too.
XMem MakeWaveHeader(XWaveFormat format, uint64_t soundSize, bool isLarge = false);
