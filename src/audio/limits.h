#pragma once

#include "audio/wave_format.h"

// Damaged or malicious files can have impossible sample rates and channel counts, for which buffers, filters
// and transforms would become huge. Returns the reason to reject such a format, and an empty text for any
// other.
XStr FindImplausibleFormat(const XWaveFormat &format);
