#pragma once

#include "core/files/file.h"

// A FLAC stream in an Ogg file. Files joined end to end, and recordings of broadcasts, hold several.
struct OggLink {
    int64_t Start = 0;
    int64_t End = INT64_MAX;
    int64_t Frames = -1;   // -1: not known
};

// Reads no more than both ends of a file that holds a single one.
std::vector<OggLink> FindOggLinks(XFile &file);
