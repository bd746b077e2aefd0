#pragma once

#include "cdrip/drive/cdda.h"
#include "core/threads/waits.h"

#include <functional>
#include <map>

// The position of a frame according to the Q subchannel (IEC 60908, mode 1).
struct SubchannelPosition {
    int Track = 0;
    int Index = 0;   // 0 is the gap before the track
    bool Preemphasis = false;

    bool operator==(const SubchannelPosition &) const = default;
};

// Finds gaps and indexes, which are only stored in the Q subchannel. Drives return it without error
// correction, so every value is read twice. They also return it up to ten frames early or late, so the time
// stamp in the subchannel says to which frame a value belongs.
class SubchannelScanner
{
public:
    SubchannelScanner(clCDDA &drive, FrameRange audio, double timeLimitSeconds);

    bool HasTimeLeft() const { return watch_.elapsed() < timeLimit_; }
    // Returns the last frame whose position can be read, if there is one near the end of the range.
    std::optional<std::pair<int32_t, SubchannelPosition>> ReadLast(FrameRange range);
    // Searches the boundary between `before`, for which isPastBoundary is false, and `after`, for which it is
    // true. Returns the first frame past the boundary. The search starts near `after`.
    std::optional<int32_t>
    FindBoundary(int32_t before, int32_t after,
                 const std::function<bool(const SubchannelPosition &)> &isPastBoundary);

private:
    using Positions = std::map<int32_t, SubchannelPosition>;
    Positions ReadOnce(FrameRange range, bool isBinary);
    Positions ReadAround(int32_t frame, bool isBinary);
    Positions ReadAround(int32_t frame) { return ReadAround(frame, isBinary_); }

    clCDDA &drive_;
    const FrameRange audio_;
    const double timeLimit_;
    const KL::stopwatch watch_;
    bool isBinary_ = false;   // most drives return the numbers in BCD
};
