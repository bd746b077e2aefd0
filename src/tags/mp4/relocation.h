#pragma once

#include "tags/mp4/structure.h"

namespace lib4pm
{

// Where the boxes of a file lie once it is written anew, and what that does to the offsets in them.
class Relocation
{
public:
    // In the order of the old file.
    void Add(uint64_t oldStart, uint64_t oldEnd, uint64_t newStart)
    {
        moves_.push_back({oldStart, oldEnd, newStart});
    }
    // Throws for an offset into what is not in the new file.
    uint64_t RemapOffset(uint64_t offset) const;

    // Copies the payload of a "moov" box. Chunk offsets that outgrow 32 bits make it larger.
    XMem RelocateMoov(ByteView payload) const;
    // These two correct whole boxes where they lie.
    void RelocateMoof(XMem &moof) const;
    void RelocateFragmentIndex(XMem &mfra) const;

private:
    struct Move {
        uint64_t OldStart;
        uint64_t OldEnd;
        uint64_t NewStart;
    };

    void RelocateTraf(XMem &moof, const Box &traf) const;
    void CopyTables(membuffer &out, ByteView boxes, std::span<const uint32_t> path) const;
    void CopyChunkOffsets(membuffer &out, ByteView payload, size_t width) const;

    std::vector<Move> moves_;
};

// Whether these boxes hold offsets that a relocation does not correct: those of pictures and other items, and
// those into other files.
bool HoldsOtherOffsets(ByteView boxes, int depth = 0);

}   // namespace lib4pm
