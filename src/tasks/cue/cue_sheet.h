#pragma once

#include "tags/tag.h"

constexpr int64_t CueFramesPerSecond = 75;

struct CueTrack {
    int Number;
    int64_t Frame;   // of its index 1 in the image
    NTag Tags;
};

// The gap before a disc's first track is not ripped; an image has as much silence in its place.
int64_t CuePregapFrames(int64_t track, const NTag &tags);

// The text of a CUE sheet for one file that holds these tracks.
XStr MakeCueSheet(const XStr &audioFile, const NTag &album, const std::vector<CueTrack> &tracks);
