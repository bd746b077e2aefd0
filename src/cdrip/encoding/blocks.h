#pragma once

#include "core/threads/events.h"
#include "tags/cd_toc.h"

#include <condition_variable>
#include <deque>
#include <memory>
#include <mutex>

// A block of ripped audio. All encode jobs of a track share it.
struct STRipBlock {
    static constexpr int32_t Frames = 104;

    uint8_t Data[Frames * CDBytesPerFrame];
    std::span<const uint8_t> Audio;   // the part of Data that belongs to the track
};
using RipBlockPointer = std::shared_ptr<STRipBlock>;

// Reuses blocks and limits their number, so that the drive does not read far ahead of the encoders. The
// pool must outlive its blocks.
class clRipBlockPool
{
public:
    explicit clRipBlockPool(size_t limit) : limit_(limit) {}

    // Returns null when the limit is reached and no block is released within 25 ms. A caller that holds all
    // blocks in use itself would wait forever, so it gets another one even above the limit.
    RipBlockPointer Acquire(size_t heldByCaller);

private:
    void Release(STRipBlock *block);

    const size_t limit_;
    std::mutex mutex_;   // guards the members below
    std::condition_variable released_;
    std::vector<std::unique_ptr<STRipBlock>> free_;
    size_t inUse_ = 0;
};

// The blocks that one encode job has not processed yet.
class EncodeBlockQueue
{
public:
    EncodeBlockQueue() { changed_.Open(); }

    void Push(RipBlockPointer block);   // does nothing after End
    void End();                         // marks the end of the input
    void Clear();

    RipBlockPointer TryPop();
    bool IsDrained() const;   // ended and empty
    // Signalled while the queue holds a block, and after End.
    const XEvent &Event() const { return changed_; }

private:
    mutable std::mutex mutex_;   // guards the members below
    std::deque<RipBlockPointer> blocks_;
    bool ended_ = false;
    XEvent changed_;
};
