#pragma once

#include "core/text/text.h"

// Whether a file decodes as a whole and without an error, together with its correction file if the path is
// not empty.
bool TestWavPackFile(const XStr &path, const XStr &correctionPath);
