/*
 * Keeps the last capacity_ bytes of a stream in one contiguous buffer, which AsBlock references
 * until the next Push or Init.
 */
#include "audio/audio_tail.h"

#include <algorithm>

void XAudioTail::Init(int64_t milliseconds, const XWaveFormat &format)
{
    format_ = format;
    capacity_ = static_cast<size_t>(format.MSToBytes(milliseconds));
    kept_.clear();
}

void XAudioTail::Push(const void *bytes, size_t count)
{
    const auto *end = static_cast<const uint8_t *>(bytes) + count;
    // New bytes have priority: with a capacity of 10 and 8 bytes kept, 5 more leave the newest 5
    // old ones.
    const size_t fresh = std::min(count, capacity_);
    const size_t old = std::min(kept_.size(), capacity_ - fresh);
    kept_.erase(kept_.begin(), kept_.end() - static_cast<std::ptrdiff_t>(old));
    kept_.insert(kept_.end(), end - fresh, end);
}

XAudioBlock XAudioTail::AsBlock() const
{
    return XAudioBlock(kept_.data(), static_cast<uint32_t>(kept_.size()), format_, true);
}
