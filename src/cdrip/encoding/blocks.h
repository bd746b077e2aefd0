#pragma once

#include "core/threads/events.h"
#include "tags/cd_toc.h"

#include <condition_variable>
#include <deque>
#include <memory>
#include <mutex>

// Audio on its way from a ripping method to the encode jobs, which share it.
struct STRipBlock {
    static constexpr int32_t Frames = 104;

    uint8_t Data[Frames * CDBytesPerFrame];
    std::span<const uint8_t> Audio;   // the part of it that belongs to the track
};
using RipBlockPointer = std::shared_ptr<STRipBlock>;

// Recycles blocks, and keeps the drive from running far ahead of the encoders. It outlives its blocks.
class clRipBlockPool
{
public:
    explicit clRipBlockPool(size_t limit) : limit_(limit) {}

    // Null when the limit is reached and no block came back within a moment. The blocks that the caller says
    // it holds are not waited for, so it may hold more than the limit.
    RipBlockPointer Acquire(size_t held);

private:
    void Release(STRipBlock *block);

    const size_t limit_;
    std::mutex mutex_;   // guards what follows
    std::condition_variable released_;
    std::vector<std::unique_ptr<STRipBlock>> free_;
    size_t inUse_ = 0;
};

// The blocks that wait for one job.
class EncodeBlockQueue
{
public:
    EncodeBlockQueue() { changed_.Open(); }

    void Push(RipBlockPointer block);   // ignored after End
    void End();                         // no more will come
    void Clear();

    RipBlockPointer TryPop();
    bool IsDrained() const;   // ended and empty
    // Set while there is a block, and after End.
    const XEvent &Event() const { return changed_; }

private:
    mutable std::mutex mutex_;   // guards what follows
    std::deque<RipBlockPointer> blocks_;
    bool ended_ = false;
    XEvent changed_;
};
