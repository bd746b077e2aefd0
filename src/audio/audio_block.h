#pragma once

#include "audio/wave_format.h"

// Interleaved samples with their format, in memory of the block's own or borrowed from someone else, who must
// keep it as long as the block is used.
class XAudioBlock
{
public:
    XWaveFormat Format;
    uint32_t Used = 0;   // bytes of valid samples, Capacity() at most

    XAudioBlock() = default;
    XAudioBlock(const void *data, uint32_t bytes, const XWaveFormat &format, bool borrow)
    {
        Set(data, bytes, format, borrow);
    }
    XAudioBlock(const XAudioBlock &) = delete;
    XAudioBlock &operator=(const XAudioBlock &) = delete;

    uint8_t *Data() { return borrowed_ ? borrowed_ : own_.data(); }
    const uint8_t *Data() const { return borrowed_ ? borrowed_ : own_.data(); }
    uint32_t Capacity() const { return borrowed_ ? borrowedBytes_ : static_cast<uint32_t>(own_.size()); }
    uint32_t FrameBytes() const;
    uint32_t Frames() const { return Used / FrameBytes(); }

    void Reset();
    void Set(const void *data, uint32_t bytes, const XWaveFormat &format, bool borrow);
    void Assign(const XAudioBlock &other, bool borrow)
    {
        Set(other.Data(), other.Used, other.Format, borrow);
    }

    // Gives the block memory of its own. With keep the valid samples stay, without it there are none yet.
    // False, and nothing changed, when that is more than a block can hold.
    bool Allocate(uint64_t bytes, bool keep = false);
    bool AllocateFrames(uint64_t frames, bool keep = false);
    bool SetFormatAndAllocateFrames(uint64_t frames, const XWaveFormat &format, bool keep = false);
    void FillSilence();   // the whole capacity

    // Copies frames into the block, from a frame of the source to a frame of the block, which grows when it
    // must. False when there would be a gap or too much.
    bool WriteFrames(const void *source, uint64_t frames, uint64_t sourceFrame, uint64_t destinationFrame);

    // Becomes the source's samples in another type, or borrows them when they are of that type already.
    // Narrower integers lose their low bits. False when one of the types is not PCM of 8, 16, 24 or 32 bits
    // nor float of 32 or 64.
    bool ConvertSampleType(const XAudioBlock &source, uint16_t bits, bool toFloat);
    static bool CanConvertSampleType(const XWaveFormat &format, uint16_t bits, bool toFloat);

private:
    XMem own_;
    uint8_t *borrowed_ = nullptr;
    uint32_t borrowedBytes_ = 0;
};
