#pragma once

#include "tags/mp4/structure.h"

namespace lib4pm
{

// The new positions of a file's boxes, and the changes that they require in all offsets.
class Relocation
{
public:
    // Call this in the order of the old file.
    void Add(uint64_t oldStart, uint64_t oldEnd, uint64_t newStart)
    {
        moves_.push_back({oldStart, oldEnd, newStart});
    }
    // Throws if the offset points to data that the new file doesn't contain.
    uint64_t RemapOffset(uint64_t offset) const;

    // Returns the payload of a "moov" box with updated offsets. It grows if offsets no longer fit into 32
    // bits.
    XMem RelocateMoov(ByteView payload) const;
    // Update a complete box in place.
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

// Returns whether these boxes contain offsets that a relocation can't update: those of pictures and other
// items, and those to other files.
bool HoldsOtherOffsets(ByteView boxes, int depth = 0);

}   // namespace lib4pm
