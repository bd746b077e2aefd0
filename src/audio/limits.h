#pragma once

#include "audio/wave_format.h"

// Headers of damaged and crafted files claim rates and channel counts that no audio in use has. Buffers,
// filters and transforms would grow with them. Answers why such a format is refused; empty for any other.
XStr FindImplausibleFormat(const XWaveFormat &format);
