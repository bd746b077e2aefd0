#pragma once

#include "formats/mp3/stream_info.h"
#include "tags/tag.h"

// Adds the properties of an MPEG audio stream that the application shows.
void AddMPEGProperties(const MPEGStreamInfo &info, const XStr &sampleCount, NTag &properties);
