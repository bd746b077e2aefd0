#pragma once

#include "audio/audio_block.h"

// Converts a sequence of blocks into blocks of the requested sizes.
class XAudioRebuffer
{
public:
    static constexpr uint32_t All = 0xFFFFFFFF;

    const XWaveFormat &Format() const { return output_.Format; }   // the format of the appended blocks
    uint32_t Pending() const { return static_cast<uint32_t>(bytes_.size() - consumed_); }
    uint32_t PendingFrames() const { return Pending() / output_.FrameBytes(); }

    void Append(const XAudioBlock &block);
    // Returns up to this number of pending bytes. The block is valid until the next call.
    XAudioBlock &Take(uint32_t bytes = All);
    XAudioBlock &TakeFrames(uint32_t frames = All);   // an incomplete frame stays pending
    void Clear();

private:
    XMem bytes_;
    size_t consumed_ = 0;
    XAudioBlock output_;
};
