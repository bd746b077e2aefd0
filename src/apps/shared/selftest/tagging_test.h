#pragma once

#include "core/text/text.h"

// Tests the decoder of a file, or of each file in a folder: every way to open the file must give the same
// audio and tags, and writing, reading and removing tags must not change the audio. The tested files lose
// their tags. Returns an exit status.
int QXTaggingTestMain(const XStr &path);
