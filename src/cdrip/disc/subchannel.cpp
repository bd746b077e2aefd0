#include "cdrip/disc/subchannel.h"

#include <algorithm>

namespace
{

constexpr int32_t WindowFrames = 9;
constexpr int32_t MaxSkew = 10;   // frames between the requested position and the returned time stamp
// Where to read relative to a frame. The next shift is tried when the response does not contain its Q data.
constexpr int32_t WindowShifts[] = {0, -WindowFrames, WindowFrames};

// Bits of the control field, which is in the first byte of the Q data.
constexpr uint8_t PreemphasisFlag = 0x10;
constexpr uint8_t DataTrackFlag = 0x40;

int ToNumber(uint8_t byte, bool isBinary)
{
    return isBinary ? byte : (byte >> 4) * 10 + (byte & 0x0F);
}

}   // namespace

SubchannelScanner::SubchannelScanner(clCDDA &drive, FrameRange audio, double timeLimitSeconds)
    : drive_(drive), audio_(audio), timeLimit_(timeLimitSeconds)
{
    // Find out whether the drive returns BCD or binary numbers. From 16 to 59 seconds, the wrong choice gives
    // an implausible time stamp. The frames around the tested one may belong to the second before or after
    // it.
    constexpr int minSeconds = 17, maxSeconds = 58;
    int32_t frame = audio.Start + WindowFrames;
    while (LBAToMSF(frame, true).Seconds < minSeconds || LBAToMSF(frame, true).Seconds > maxSeconds)
        frame += CDFramesPerSecond;
    frame = std::min(frame, audio.End - 1);
    const size_t foundAsBCD = ReadAround(frame, false).size();
    isBinary_ = foundAsBCD < WindowFrames - 1 && ReadAround(frame, true).size() > foundAsBCD;
}

SubchannelScanner::Positions SubchannelScanner::ReadOnce(FrameRange range, bool isBinary)
{
    const auto number = [isBinary](uint8_t byte) { return ToNumber(byte, isBinary); };
    Positions positions;
    int32_t requested = range.Start;
    for (const clCDDA::SubchannelQ &q : drive_.ReadSubchannelQ(range)) {
        const int32_t frame = MSFToLBA({number(q[7]), number(q[8]), number(q[9])}, false) - CDLeadInFrames;
        const bool isPosition = (q[0] & 0x0F) == 1;
        const bool isPreemphasised = (q[0] & (DataTrackFlag | PreemphasisFlag)) == PreemphasisFlag;
        if (isPosition && std::abs(frame - requested) <= MaxSkew)
            positions[frame] = {number(q[1]), number(q[2]), isPreemphasised};
        ++requested;
    }
    return positions;
}

SubchannelScanner::Positions SubchannelScanner::ReadAround(int32_t frame, bool isBinary)
{
    if (!HasTimeLeft())
        return {};
    const int32_t start =
        std::max(std::min(frame - WindowFrames / 2, audio_.End - WindowFrames), audio_.Start);
    const FrameRange window{start, std::min(start + WindowFrames, audio_.End)};
    Positions positions = ReadOnce(window, isBinary);
    const Positions again = positions.empty() ? Positions() : ReadOnce(window, isBinary);
    std::erase_if(positions, [&](const auto &position) { return std::ranges::count(again, position) == 0; });
    return positions;
}

std::optional<std::pair<int32_t, SubchannelPosition>> SubchannelScanner::ReadLast(FrameRange range)
{
    std::optional<std::pair<int32_t, SubchannelPosition>> last;
    for (const int32_t shift : WindowShifts) {
        for (const auto &[frame, position] : ReadAround(range.End - 1 + shift))
            if (range.Contains(frame) && (!last || frame > last->first))
                last = {frame, position};
        if (last && last->first == range.End - 1)
            break;
    }
    return last;
}

std::optional<int32_t>
SubchannelScanner::FindBoundary(int32_t before, int32_t after,
                                const std::function<bool(const SubchannelPosition &)> &isPastBoundary)
{
    // Most gaps last two seconds, so the first step usually finds the boundary.
    for (int32_t step = 2 * CDFramesPerSecond; after - before > 1;
         step = std::min(2 * step, audio_.Count())) {
        const int32_t width = after - before, probe = after - std::min(step, width / 2);
        for (const int32_t shift : WindowShifts) {
            for (const auto &[frame, position] : ReadAround(probe + shift))
                if (frame > before && frame < after)
                    (isPastBoundary(position) ? after : before) = frame;
            if (after - before < width)
                break;
        }
        // Nothing was found between the two. If they are at most a window apart, those frames hold the UPC or
        // an ISRC instead of their position, and `after` is the first frame known to be past the boundary.
        if (after - before == width)
            return width <= WindowFrames && HasTimeLeft() ? std::optional(after) : std::nullopt;
    }
    return after;
}
