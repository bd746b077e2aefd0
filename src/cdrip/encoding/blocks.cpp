/*
 * Passes blocks of audio to the encode jobs and takes them back for reuse. Acquire hands out a
 * shared block whose deleter returns it to the pool, and a queue keeps its reference until TryPop
 * or Clear takes it out. Pool and queue each guard their state with their own mutex.
 */
#include "cdrip/encoding/blocks.h"

RipBlockPointer clRipBlockPool::Acquire(size_t heldByCaller)
{
    std::unique_lock lock(mutex_);
    if (!released_.wait_for(lock, std::chrono::milliseconds(25),
                            [&] { return inUse_ < limit_ || inUse_ <= heldByCaller; }))
        return nullptr;
    if (free_.empty())
        free_.push_back(std::make_unique_for_overwrite<STRipBlock>());
    STRipBlock *const block = free_.back().release();
    free_.pop_back();
    ++inUse_;
    // The deleter locks mutex_ and runs right here if creating the shared_ptr throws, so the lock
    // must be released first.
    lock.unlock();
    return {block, [this](STRipBlock *used) { Release(used); }};
}

void clRipBlockPool::Release(STRipBlock *block)
{
    const std::lock_guard lock(mutex_);
    free_.emplace_back(block);
    --inUse_;
    released_.notify_one();
}

void EncodeBlockQueue::Push(RipBlockPointer block)
{
    const std::lock_guard lock(mutex_);
    if (ended_)
        return;
    blocks_.push_back(std::move(block));
    changed_.Set();
}

void EncodeBlockQueue::End()
{
    const std::lock_guard lock(mutex_);
    ended_ = true;
    changed_.Set();
}

void EncodeBlockQueue::Clear()
{
    while (TryPop()) {
    }
}

RipBlockPointer EncodeBlockQueue::TryPop()
{
    const std::lock_guard lock(mutex_);
    if (blocks_.empty())
        return nullptr;
    RipBlockPointer block = std::move(blocks_.front());
    blocks_.pop_front();
    // After End the event stays set, so that a waiting job wakes up and finds the queue drained.
    if (blocks_.empty() && !ended_)
        changed_.Reset();
    return block;
}

bool EncodeBlockQueue::IsDrained() const
{
    const std::lock_guard lock(mutex_);
    return ended_ && blocks_.empty();
}
