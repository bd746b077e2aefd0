#pragma once

#include "net/media_file.h"

// AC-3, DTS and AMR files consist of frames without a container. ffmpeg skips what is no frame, and often a
// truncated last one, without a message. Returns whether there is either before the end. Files of other
// formats are not checked.
bool HasDamagedFrames(XMediaFile &file, int64_t end);
