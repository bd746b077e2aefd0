#pragma once

#include "cdrip/methods/shifted_reader.h"

#include <optional>

// Removes frames from the drive's cache. A repeated read that comes from the cache returns the same
// errors again and so confirms nothing. There is no command that empties the cache of every drive, but
// reading enough other audio does.
class DriveCache
{
public:
    DriveCache(ShiftedReader &reader, FrameRange track, int32_t kilobytes);

    // Removes these frames of the track from the cache, so that they can be read again. The ranges are in
    // ascending order; lastRead is the frame of these ranges that was read last. Returns false when it is
    // still cached at the end.
    bool Evict(const std::vector<FrameRange> &toReRead, int32_t lastRead);

private:
    std::vector<FrameRange> FindOtherAudio(FrameRange disc, const std::vector<FrameRange> &toReRead) const;
    bool Fill(const std::vector<FrameRange> &toReRead);
    bool ReadOtherAudio(const std::vector<FrameRange> &others, std::optional<int32_t> *damaged = nullptr);

    ShiftedReader &reader_;
    const FrameRange track_;
    FrameRange readable_;   // the audio around the track, without damaged parts that were found
    int32_t frames_;   // how many to read: twice the cache size; 0 while the drive seems to have no cache
};
