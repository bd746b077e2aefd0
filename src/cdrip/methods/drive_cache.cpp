#include "cdrip/methods/drive_cache.h"

#include <algorithm>

namespace
{

constexpr int32_t LargestKB = 16 * 1024;

constexpr int32_t FramesIn(int32_t kilobytes)
{
    return (kilobytes * 1024 + CDBytesPerFrame - 1) / CDBytesPerFrame;
}

}   // namespace

DriveCache::DriveCache(ShiftedReader &reader, FrameRange track, int32_t kilobytes)
    : reader_(reader), track_(track), frames_(FramesIn(2 * std::min(kilobytes, 4 * LargestKB)))
{
}

bool DriveCache::Evict(const std::vector<FrameRange> &wanted, int32_t lastRead)
{
    if (frames_ == 0 && !reader_.Drive().IsCached(lastRead))
        return true;
    if (frames_ == 0)   // the setting is wrong
        frames_ = FramesIn(2 * DefaultCacheKB);
    const std::vector<FrameRange> others = FindOtherAudio(wanted);
    for (;;) {
        const bool thereIsMore = ReadOtherAudio(others);
        if (!reader_.Drive().IsCached(lastRead))
            return true;
        if (!thereIsMore || frames_ >= FramesIn(LargestKB))
            break;
        frames_ = std::min(2 * frames_, FramesIn(LargestKB));
    }
    // A range that is longer than the cache pushes its own end out while it is read from the start.
    return wanted.size() == 1 && !reader_.Drive().IsCached(std::max(wanted[0].Start, 0));
}

// The farther end of the disc first, then the nearer one. Only a disc with little else needs the rest of the
// track itself.
std::vector<FrameRange> DriveCache::FindOtherAudio(const std::vector<FrameRange> &wanted) const
{
    const FrameRange disc = reader_.Audio();
    std::vector<FrameRange> others = {{disc.Start, track_.Start}, {track_.End, disc.End}};
    if (others[1].Count() > others[0].Count())
        std::swap(others[0], others[1]);
    int32_t start = std::max(track_.Start, 0);
    for (const FrameRange &range : wanted) {
        others.push_back({start, range.Start});
        start = range.End;
    }
    others.push_back({start, std::min(track_.End, disc.End)});
    return others;
}

// False when there was no more than needed. What is read does not matter, so neither do failures.
bool DriveCache::ReadOtherAudio(const std::vector<FrameRange> &others)
{
    XMem audio(clCDDA::FramesPerCommand * CDBytesPerFrame);
    int32_t left = frames_;
    for (const FrameRange &other : others) {
        const int32_t count = std::min(left, other.Count());
        const int32_t start = other.Start >= track_.End ? other.End - count : other.Start;
        for (int32_t done = 0; done < count; done += clCDDA::FramesPerCommand) {
            reader_.OnPoll();
            reader_.Drive().ReadFrames(
                {start + done, start + std::min(done + clCDDA::FramesPerCommand, count)}, audio.data());
        }
        left -= count;
        if (count < other.Count())
            return true;
    }
    return false;
}
