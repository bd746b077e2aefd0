#pragma once

#include "core/memory.h"

#include <cstddef>

// The audio of a Monkey's Audio file of version 3.99.
struct ApeFormat {
    int Level = 2000;   // 1000 to 5000
    int Channels = 2;
    int BitsPerSample = 16;
    uint32_t SampleRate = 44100;

    size_t BlockBytes() const { return Channels * BitsPerSample / 8; }
    uint32_t BlocksPerFrame() const;
    const wchar_t *LevelName() const;
};

// A frame depends on nothing but its own bytes. The samples are those of a WAVE file.

// Appends the coded frame. Answers false when a sum left 32 bits on the way: the frame is right, but not
// every decoder reads it so.
bool EncodeApeFrame(const ApeFormat &format, const uint8_t *samples, size_t blocks, XMem &out);

// Answers false when the checksum does not agree.
bool DecodeApeFrame(const ApeFormat &format, const uint8_t *frame, size_t size, uint8_t *samples,
                    size_t blocks);
