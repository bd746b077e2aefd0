#pragma once

#include "tasks/cue/collected_track.h"

#include <map>

// Chooses between the names "Album.flac", "Album (2).flac" … for images of discs with equal names. An image
// that exists from an earlier run is recognised by its contents, so each disc gets its own one again.
class CueImageNumbers
{
public:
    // Returns the number for the disc of this track. path is that of the first image. A ripper has no source
    // files, and only one disc, which gets the first name.
    int Find(const XStr &path, const CollectedTrack &track, int64_t lengthMs);

private:
    static int Choose(const XStr &path, const CollectedTrack &track, int64_t lengthMs,
                      const std::map<XMem, int> &others);

    std::map<XStr, std::map<XMem, int>> numbers_;   // by the path, then by the disc
};
