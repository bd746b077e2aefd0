#pragma once

#include "audio/wave_format.h"
#include "core/text/options.h"

// What the encoder's options are for the program LAME. It gets bare samples of the input format, whose sample
// rate changes when the bit rate asks for another one. The settings page shows the same text with places for
// the files.
XStr BuildLameArguments(const XListElementValue &options, XWaveFormat &input);

// The format of the samples that it gets, unless the bit rate changes it.
XWaveFormat ChooseLameInput(const XListElementValue &options, const XWaveFormat &source);

// In kbit/s.
int32_t EstimateLameBitRate(const XListElementValue &options);
