#pragma once

#include "tags/tag.h"

constexpr int64_t CueFramesPerSecond = 75;

struct CueTrack {
    int Number;
    int64_t Frame;   // of its index 1 in the image
    NTag Tags;
    bool HasGap;   // the image contains the gap before the disc's first track
};

// Returns the length of the gap before a disc's first track, or 0 for other tracks. If the gap was not
// ripped, the image contains silence instead.
int64_t CuePregapFrames(int64_t track, const NTag &tags);

// Returns the text of a CUE sheet for one file that contains these tracks.
XStr MakeCueSheet(const XStr &audioFile, const NTag &album, const std::vector<CueTrack> &tracks);
