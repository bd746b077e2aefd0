#include "cdrip/methods/drive_cache.h"

#include <algorithm>

namespace
{

constexpr int32_t MaxSearchedKB = 16 * 1024;
// The user may know of a larger cache. Reading still more would take minutes.
constexpr int32_t MaxConfiguredKB = 64 * 1024;

constexpr int32_t FramesIn(int32_t kilobytes)
{
    return (kilobytes * 1024 + CDBytesPerFrame - 1) / CDBytesPerFrame;
}

}   // namespace

DriveCache::DriveCache(ShiftedReader &reader, FrameRange track, int32_t kilobytes)
    : reader_(reader), track_(track), readable_(reader.Audio()),
      frames_(FramesIn(2 * std::min(kilobytes, MaxConfiguredKB)))
{
}

bool DriveCache::Evict(const std::vector<FrameRange> &toReRead, int32_t lastRead)
{
    if (frames_ == 0 && !reader_.Drive().IsCached(lastRead))
        return true;
    if (frames_ == 0)   // the setting says that there is no cache, but there is
        frames_ = FramesIn(2 * DefaultCacheKB);
    for (;;) {
        const bool hasMoreAudio = Fill(toReRead);
        if (!reader_.Drive().IsCached(lastRead))
            return true;
        if (!hasMoreAudio || frames_ >= FramesIn(MaxSearchedKB))
            break;
        frames_ = std::min(2 * frames_, FramesIn(MaxSearchedKB));
    }
    // If an early frame is no longer cached, the range is longer than the cache, and reading it from the
    // start replaces the rest before it is reached. The first frames may follow the audio that was just read,
    // and so come without a seek as if they were cached.
    return toReRead.size() == 1 &&
           !reader_.Drive().IsCached(std::max(toReRead[0].Start, 0) + toReRead[0].Count() / 4);
}

// Returns the audio that may be read to fill the cache: first the longer part of the disc outside the track,
// then the shorter one, then the rest of the track, which is only needed on discs with little other audio.
std::vector<FrameRange> DriveCache::FindOtherAudio(FrameRange disc,
                                                   const std::vector<FrameRange> &toReRead) const
{
    std::vector<FrameRange> others = {{disc.Start, track_.Start}, {track_.End, disc.End}};
    if (others[1].Count() > others[0].Count())
        std::swap(others[0], others[1]);
    int32_t start = std::max(track_.Start, 0);
    for (const FrameRange &range : toReRead) {
        others.push_back({start, range.Start});
        start = range.End;
    }
    others.push_back({start, std::min(track_.End, disc.End)});
    return others;
}

// Reads frames_ frames of other audio. Returns false when no more is left. A drive can need seconds for each
// frame that it can't read. So damaged parts of the disc are avoided as long as the others are enough.
bool DriveCache::Fill(const std::vector<FrameRange> &toReRead)
{
    for (;;) {
        std::optional<int32_t> damaged;
        if (ReadOtherAudio(FindOtherAudio(readable_, toReRead), &damaged))
            return true;
        if (!damaged)
            break;
        if (*damaged < track_.Start)
            readable_.Start = track_.Start - (track_.Start - *damaged) / 2;
        else
            readable_.End = track_.End + (*damaged - track_.End) / 2;
    }
    return readable_ != reader_.Audio() && ReadOtherAudio(FindOtherAudio(reader_.Audio(), toReRead));
}

// Ends at the first failure outside the track if `damaged` is to receive that frame, and otherwise ignores
// errors. It reads as far from the track as possible, because drives also cache the frames that follow.
bool DriveCache::ReadOtherAudio(const std::vector<FrameRange> &others, std::optional<int32_t> *damaged)
{
    XMem audio(clCDDA::FramesPerCommand * CDBytesPerFrame);
    int32_t left = frames_;
    for (const FrameRange &other : others) {
        const int32_t count = std::min(left, other.Count());
        const int32_t first = other.Start >= track_.End ? other.End - count : other.Start;
        for (int32_t start = first; start < first + count; start += clCDDA::FramesPerCommand) {
            reader_.OnPoll();
            const clCDDA::ReadStatus status = reader_.Drive().ReadFrames(
                {start, std::min(start + clCDDA::FramesPerCommand, first + count)}, audio.data());
            if (status == clCDDA::ReadStatus::Failed && damaged && !track_.Contains(start)) {
                *damaged = start;
                return false;
            }
        }
        left -= count;
        if (count < other.Count())
            return true;
    }
    return false;
}
