#pragma once

#include "core/text/text.h"

// Tests the decoder of a file: every way to open it gives the same audio and tags, and tags can be written,
// read and removed without a change to the audio. The file loses its tags; all files of a folder are tested.
// Answers an exit status.
int QXTaggingTestMain(const XStr &path);
