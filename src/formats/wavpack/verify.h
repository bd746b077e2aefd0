#pragma once

#include "core/text/text.h"

// Whether the whole file can be decoded without an error, together with its correction file if that path is
// not empty.
bool TestWavPackFile(const XStr &path, const XStr &correctionPath);
