#pragma once

#include "audio/wave_format.h"

// The format record of MP3 audio in a WAV file. The encoded format is that of the samples that went in.
XWaveFormat MakeMP3Record(const XWaveFormat &encoded, int64_t bytesPerSecond);
