/*
 * Manages sample memory that is either owned or borrowed. A non-null borrowed_ decides which one
 * counts, so allocating clears it. Sizes in frames are converted with the current Format, which
 * must therefore be set first.
 */
#include "audio/audio_block.h"

#include <algorithm>

uint32_t XAudioBlock::FrameBytes() const
{
    // A channel count of 0 is taken as 1, so that it can't turn the divisor in Frames() into 0.
    return Format.BytesPerSample() * std::max<uint16_t>(Format->nChannels, 1);
}

void XAudioBlock::Reset()
{
    Format = {};
    Used = 0;
    own_ = {};
    borrowed_ = nullptr;
}

void XAudioBlock::Set(const void *data, uint32_t bytes, const XWaveFormat &format, bool borrow)
{
    const auto *source = static_cast<const uint8_t *>(data);
    Format = format;
    Used = bytes;
    if (borrow) {
        borrowed_ = const_cast<uint8_t *>(source);
        borrowedBytes_ = bytes;
    } else {
        own_.assign(source, source + bytes);
        borrowed_ = nullptr;
    }
}

bool XAudioBlock::Allocate(uint64_t bytes, bool keep)
{
    if (bytes > UINT32_MAX)
        return false;
    // Borrowed samples must be copied before borrowed_ is cleared; the resize preserves owned ones
    // by itself.
    if (keep && borrowed_)
        own_.assign(borrowed_, borrowed_ + Used);
    own_.resize(bytes);
    borrowed_ = nullptr;
    Used = keep ? std::min(Used, Capacity()) : 0;
    return true;
}

bool XAudioBlock::AllocateFrames(uint64_t frames, bool keep)
{
    return frames <= UINT32_MAX && Allocate(frames * FrameBytes(), keep);
}

bool XAudioBlock::SetFormatAndAllocateFrames(uint64_t frames, const XWaveFormat &format, bool keep)
{
    Format = format;
    return AllocateFrames(frames, keep);
}

void XAudioBlock::FillSilence()
{
    std::fill_n(Data(), Capacity(), Format->wBitsPerSample == 8 ? 0x80 : 0);   // 8-bit samples are unsigned
}

bool XAudioBlock::WriteFrames(const void *source, uint64_t frames, uint64_t sourceFrame,
                              uint64_t destinationFrame)
{
    const uint64_t frameBytes = FrameBytes();
    const uint64_t end = (destinationFrame + frames) * frameBytes;
    if (destinationFrame > Frames())
        return false;
    // Borrowed samples are copied first, so that the caller's memory isn't written. The larger
    // size keeps valid samples behind the written range: with 4-byte frames and 40 bytes used, 2
    // frames at frame 3 end at byte 20, and Used stays 40.
    if ((borrowed_ || end > Capacity()) && !Allocate(std::max<uint64_t>(end, Used), true))
        return false;
    std::copy_n(static_cast<const uint8_t *>(source) + sourceFrame * frameBytes, frames * frameBytes,
                Data() + destinationFrame * frameBytes);
    Used = std::max(Used, static_cast<uint32_t>(end));
    return true;
}
