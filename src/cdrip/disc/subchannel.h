#pragma once

#include "cdrip/drive/cdda.h"
#include "core/threads/waits.h"

#include <functional>
#include <map>

// What the Q subchannel says of a frame (IEC 60908, mode 1).
struct SubchannelPosition {
    int Track = 0;
    int Index = 0;   // 0 is the gap before the track
    bool Preemphasis = false;

    bool operator==(const SubchannelPosition &) const = default;
};

// Finds gaps and indexes, which only the Q subchannel tells. Drives deliver it uncorrected, and some frames
// early or late, so every value is read twice and placed by its own time stamp.
class SubchannelScanner
{
public:
    SubchannelScanner(clCDDA &drive, FrameRange audio, double timeLimitSeconds);

    bool HasTimeLeft() const { return watch_.elapsed() < timeLimit_; }
    // The last frame of the range whose position can be told, if it is near the range's end.
    std::optional<std::pair<int32_t, SubchannelPosition>> ReadLast(FrameRange range);
    // The first frame behind `before`, up to `after`, that passes the test; `before` does not, `after` does.
    // The search starts near `after`, and moves away in growing steps.
    std::optional<int32_t> FindBorder(int32_t before, int32_t after,
                                      const std::function<bool(const SubchannelPosition &)> &isBehind);

private:
    using Positions = std::map<int32_t, SubchannelPosition>;
    Positions ReadOnce(FrameRange range);
    Positions ReadAround(int32_t frame);
    int Number(uint8_t byte) const { return isBinary_ ? byte : (byte >> 4) * 10 + (byte & 0x0F); }

    clCDDA &drive_;
    const FrameRange audio_;
    const double timeLimit_;
    const KL::stopwatch watch_;
    bool isBinary_ = false;   // most drives leave the numbers in BCD
};
