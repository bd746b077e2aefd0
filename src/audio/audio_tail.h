#pragma once

#include "audio/audio_block.h"

// Keeps the most recent part of an audio stream.
class XAudioTail
{
public:
    void Init(int64_t milliseconds, const XWaveFormat &format);
    void Push(const void *bytes, size_t count);
    XAudioBlock AsBlock() const;   // references the stored bytes

private:
    XWaveFormat format_;
    size_t capacity_ = 0;
    XMem kept_;
};
