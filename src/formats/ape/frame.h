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

// Each frame can be decoded on its own. Samples are in the layout of a WAVE file.

// Appends the encoded frame to "out". Returns false when a sum has exceeded 32 bits: the frame is valid, but
// some decoders can't decode it correctly.
bool EncodeApeFrame(const ApeFormat &format, const uint8_t *samples, size_t blocks, XMem &out);

// Returns false when the frame is damaged.
bool DecodeApeFrame(const ApeFormat &format, const uint8_t *frame, size_t size, uint8_t *samples,
                    size_t blocks);
