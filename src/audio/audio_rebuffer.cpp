/*
 * Queues the bytes of appended blocks and hands them out as blocks that reference the queue, which
 * is why taken bytes are only erased by the next Append.
 */
#include "audio/audio_rebuffer.h"

#include <algorithm>

void XAudioRebuffer::Append(const XAudioBlock &block)
{
    if (block.Format->wBitsPerSample)
        output_.Format = block.Format;
    bytes_.erase(bytes_.begin(), bytes_.begin() + static_cast<std::ptrdiff_t>(consumed_));
    consumed_ = 0;
    bytes_.insert(bytes_.end(), block.Data(), block.Data() + block.Used);
}

XAudioBlock &XAudioRebuffer::Take(uint32_t bytes)
{
    bytes = std::min(bytes, Pending());
    output_.Set(bytes_.data() + consumed_, bytes, Format(), true);
    consumed_ += bytes;
    return output_;
}

XAudioBlock &XAudioRebuffer::TakeFrames(uint32_t frames)
{
    // Limiting the frames first keeps the product within the pending bytes, even for All.
    return Take(std::min(frames, PendingFrames()) * output_.FrameBytes());
}

void XAudioRebuffer::Clear()
{
    bytes_.clear();
    consumed_ = 0;
}
