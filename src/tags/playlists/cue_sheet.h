#pragma once

#include "core/text/string_list.h"
#include "tags/tag.h"

#include <vector>

constexpr int64_t CueFramesPerSecond = 75;

// Present in the tags of a track whose audio needs de-emphasis.
constexpr const wchar_t *CuePreemphasisField = L"_cuepreemphasis";

struct CueTrack {
    int Number;
    int64_t Frame;   // of its index 1 in the image
    NTag Tags;
    bool HasGap;   // the previous track ends with the gap before this one
};

// Returns the length of the gap before a disc's first track, or 0 for other tracks.
int64_t CuePregapFrames(int64_t track, const NTag &tags);

// Returns the text of a CUE sheet for one file that contains these tracks.
XStr MakeCueSheet(const XStr &audioFile, const NTag &album, const std::vector<CueTrack> &tracks);

// What MakeCueSheet writes for a track.
XStr CueTitle(const NTag &tags, int64_t track);
XStr CuePerformer(const NTag &tags);

struct CueSheet {
    struct Track {
        int64_t Number = 0;
        XStr Title;
        XStr Performer;
        int64_t StartMs = 0;   // of its index 1
    };
    XStrList Files;   // paths
    std::vector<Track> Tracks;
};

// Returns an empty sheet if the file can't be read.
CueSheet ReadCueSheet(const XStr &path);
