#pragma once

#include "audio/wave_format.h"

// Makes the format record of MP3 audio in a WAV file. "encoded" is the format of the samples before encoding.
XWaveFormat MakeMP3Record(const XWaveFormat &encoded, int64_t bytesPerSecond);
