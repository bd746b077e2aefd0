#pragma once

#include "audio/audio_block.h"

// Turns blocks of any size into blocks of the sizes asked for.
class XAudioRebuffer
{
public:
    static constexpr uint32_t All = 0xFFFFFFFF;

    const XWaveFormat &Format() const { return output_.Format; }   // of the blocks appended
    uint32_t Pending() const { return static_cast<uint32_t>(bytes_.size() - taken_); }
    uint32_t PendingFrames() const { return Pending() / output_.FrameBytes(); }

    void Append(const XAudioBlock &block);
    // Up to so much of what is pending. The block is good until the next call.
    XAudioBlock &Take(uint32_t bytes = All);
    XAudioBlock &TakeFrames(uint32_t frames = All);   // leaves a part of a frame behind
    void Clear();

private:
    XMem bytes_;
    size_t taken_ = 0;
    XAudioBlock output_;
};
