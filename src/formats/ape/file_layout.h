#pragma once

#include "formats/ape/frame.h"

#include <functional>

// A Monkey's Audio file has a descriptor, a header, a seek table, the header of the source file, the audio,
// and what followed the audio in the source file. Before version 3.98, a single shorter header replaces the
// first two.

#pragma pack(push, 1)

struct ApeDescriptor {
    char Identifier[4] = {'M', 'A', 'C', ' '};
    uint16_t Version = 3990;
    uint16_t Padding = 0;
    uint32_t DescriptorBytes = 52;
    uint32_t HeaderBytes = 24;
    uint32_t SeekTableBytes = 0;
    uint32_t SourceHeaderBytes = 0;
    uint64_t AudioBytes = 0;
    uint32_t SourceTailBytes = 0;
    uint8_t Digest[16] = {};   // MD5 of what follows the seek table, then the header and the seek table
};

struct ApeHeader {
    uint16_t Level;
    uint16_t Flags;
    uint32_t BlocksPerFrame;
    uint32_t FinalFrameBlocks;
    uint32_t Frames;
    uint16_t BitsPerSample;
    uint16_t Channels;
    uint32_t SampleRate;
};

#pragma pack(pop)

static_assert(sizeof(ApeDescriptor) == 52 && sizeof(ApeHeader) == 24);

constexpr uint16_t ApeNoSourceHeader = 32;   // flag in the header: no header of the source file is stored

// Reads this number of bytes from the offset. Returns false when that fails.
using ApeReadAt = std::function<bool(int64_t offset, void *buffer, size_t bytes)>;

struct ApeFileLayout {
    int Version = 0;
    uint16_t Flags = 0;
    ApeFormat Format;
    uint32_t BlocksPerFrame = 0;
    uint32_t FinalFrameBlocks = 0;

    int64_t SourceHeaderStart = 0;
    uint32_t SourceHeaderBytes = 0;
    uint32_t SourceTailBytes = 0;
    std::vector<int64_t> FrameStarts;   // offsets, followed by the end of the audio
    XMem FirstBits;   // before version 3.81: the bit in its first byte with which a frame begins

    size_t Frames() const { return FrameStarts.size() - 1; }
    size_t BlocksOf(size_t frame) const { return frame + 1 < Frames() ? BlocksPerFrame : FinalFrameBlocks; }
    int64_t TotalBlocks() const { return (Frames() - 1) * BlocksPerFrame + FinalFrameBlocks; }
};

// Throws std::runtime_error when the file has another format or is invalid.
ApeFileLayout ReadApeFileLayout(const ApeReadAt &readAt, int64_t fileSize);

// The part of a file that contains a frame. The file stores the bytes of all frames in groups of four in
// reverse order. Frames need not begin with a group, but only whole groups can be read.
struct ApeFrameGroups {
    int64_t Start;   // offset
    int64_t Size;
    uint32_t Skip;   // bytes of the first group that belong to the frame before
};
ApeFrameGroups FindApeFrame(const ApeFileLayout &layout, size_t frame);
