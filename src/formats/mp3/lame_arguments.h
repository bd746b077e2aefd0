#pragma once

#include "audio/wave_format.h"
#include "core/text/options.h"

// Converts the encoder's options to LAME's command line. LAME reads raw samples of the input format. If the
// bit rate requires another sample rate, this function changes it in "input". The settings page shows the
// same command line.
XStr BuildLameArguments(const XListElementValue &options, XWaveFormat &input);

// Returns the format of the samples for LAME, before BuildLameArguments adapts the sample rate.
XWaveFormat ChooseLameInput(const XListElementValue &options, const XWaveFormat &source);

// Returns kbit/s.
int32_t EstimateLameBitRate(const XListElementValue &options);
