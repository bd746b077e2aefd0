#pragma once

#include "formats/mp3/stream_info.h"
#include "tags/tag.h"

// What the user reads about an MPEG audio stream.
void AddMPEGProperties(const MPEGStreamInfo &info, const XStr &sampleCount, NTag &properties);
