#pragma once

#include "formats/ape/frame.h"

#include <functional>

// A Monkey's Audio file: descriptor, header, seek table, the stored start of the source file, the audio, the
// stored end of the source file. Before version 3.98 one shorter header stands in place of the first two.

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
    uint8_t Digest[16] = {};   // of what follows the seek table, then of the header and the seek table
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

constexpr uint16_t ApeNoSourceHeader = 32;   // of the header's flags: who wants a WAVE file makes its header

// Reads so many bytes from that offset, or answers false.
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
    std::vector<int64_t> FrameStarts;   // and, last, the end of the audio
    XMem FirstBits;                     // before 3.81 frames start inside a byte

    size_t Frames() const { return FrameStarts.size() - 1; }
    size_t BlocksOf(size_t frame) const { return frame + 1 < Frames() ? BlocksPerFrame : FinalFrameBlocks; }
    int64_t TotalBlocks() const { return (Frames() - 1) * BlocksPerFrame + FinalFrameBlocks; }
};

// Throws std::runtime_error for what is no such file or claims more than the file holds.
ApeFileLayout ReadApeFileLayout(const ApeReadAt &readAt, int64_t fileSize);

// The part of the file that a frame stands in. All frames together are one string of bytes, and every four of
// them stand in the file in reverse: only such groups can be read.
struct ApeFrameGroups {
    int64_t Start;
    int64_t Size;
    uint32_t Skip;   // this much of the first group belongs to the frame before
};
ApeFrameGroups FindApeFrame(const ApeFileLayout &layout, size_t frame);
