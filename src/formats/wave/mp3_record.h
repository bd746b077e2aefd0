#pragma once

#include "audio/wave_format.h"
#include "core/options.h"

// The format record of MP3 audio in a WAV file, for a stream that the MP3 encoder makes with these options.
XWaveFormat MakeMP3Record(const XWaveFormat &encoded, const XListElementValue &options);
