#pragma once

#include "net/media_file.h"

// AC-3, DTS and AMR files consist of frames without a container. ffmpeg skips what is no frame, and often a
// truncated last one, without a message. Returns whether there is either before the end. Files of other
// formats are not checked.
bool HasDamagedFrames(XMediaFile &file, int64_t end);

// Instead of pauses, AMR files have frames that describe the background noise, or are empty. Returns the
// length of such a recording in milliseconds, or 0 if the file is no AMR file or has no pauses.
int64_t LengthWithPauses(XMediaFile &file, int64_t end);

// The bit rates of AC-3 in kbit/s, in the order of their codes.
constexpr int AC3BitRates[] = {32,  40,  48,  56,  64,  80,  96,  112, 128, 160,
                               192, 224, 256, 320, 384, 448, 512, 576, 640};
