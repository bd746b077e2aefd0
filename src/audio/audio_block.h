#pragma once

#include "audio/wave_format.h"

// A block of interleaved samples with their format. The block either owns its memory or references that of
// the caller, which must then stay valid while the block is used.
class XAudioBlock
{
public:
    XWaveFormat Format;
    uint32_t Used = 0;         // number of valid bytes, at most Capacity()
    bool HasClipped = false;   // samples beyond full scale were cut off in this block or an earlier one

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

    // Allocates memory owned by the block. With keep, the valid samples are preserved; otherwise the block
    // becomes empty. Returns false and changes nothing if the size exceeds the maximum of a block.
    bool Allocate(uint64_t bytes, bool keep = false);
    bool AllocateFrames(uint64_t frames, bool keep = false);
    bool SetFormatAndAllocateFrames(uint64_t frames, const XWaveFormat &format, bool keep = false);
    void FillSilence();   // fills the whole capacity

    // Copies frames from the given frame of the source to the given frame of the block, which is extended if
    // necessary. Returns false if this would leave a gap or exceed the maximum size.
    bool WriteFrames(const void *source, uint64_t frames, uint64_t sourceFrame, uint64_t destinationFrame);

    // Converts the samples of the source to another type, or references them if they have that type already.
    // Narrower integers lose their low bits. Returns false unless both types are PCM with 8, 16, 24 or 32
    // bits, or float with 32 or 64 bits.
    bool ConvertSampleType(const XAudioBlock &source, uint16_t bits, bool toFloat);
    static bool CanConvertSampleType(const XWaveFormat &format, uint16_t bits, bool toFloat);

private:
    XMem own_;
    uint8_t *borrowed_ = nullptr;
    uint32_t borrowedBytes_ = 0;
};
