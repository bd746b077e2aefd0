#pragma once

#include "cdrip/methods/shifted_reader.h"

// A drive answers from its cache with the same errors as before, so that one read of the disc would vote
// twice. No command empties the cache of every drive; reading enough other audio does.
class DriveCache
{
public:
    DriveCache(ShiftedReader &reader, FrameRange track, int32_t kilobytes);

    // Pushes frames of the track out of the cache. They are given in rising order, as they were last read.
    // False when the drive still answers from its cache after all that could be done.
    bool Evict(const std::vector<FrameRange> &wanted, int32_t lastRead);

private:
    std::vector<FrameRange> FindOtherAudio(const std::vector<FrameRange> &wanted) const;
    bool ReadOtherAudio(const std::vector<FrameRange> &others);

    ShiftedReader &reader_;
    const FrameRange track_;
    int32_t frames_;   // how many to read; 0 while the drive seems to have no cache
};
