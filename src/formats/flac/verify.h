#pragma once

#include "core/text/text.h"

// Whether a FLAC file decodes from its start to its end, to the audio that went into it.
bool VerifyFLACFile(const XStr &path);
