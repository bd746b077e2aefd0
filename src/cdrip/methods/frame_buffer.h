#pragma once

#include "cdrip/encoding/blocks.h"
#include "cdrip/methods/shifted_reader.h"

// The frames of a shifted range that have been read but not yet passed to the encoders.
class FrameBuffer
{
public:
    FrameBuffer(const ShiftedRange &range, clRipBlockPool &pool) : range_(range), pool_(pool) {}

    FrameRange Buffered() const { return {first_, end_}; }
    bool IsComplete() const { return end_ == range_.Frames.End; }
    // Appends a block and returns which frames it is for, or nothing when the pool has no free block.
    std::optional<FrameRange> TryAddBlock();
    uint8_t *Frame(int32_t frame);   // the frames of one block are contiguous

    // Replaces frames by a linear interpolation between the samples before and after them. Samples outside
    // the buffer count as silence.
    void Interpolate(FrameRange frames);

    // The position is the offset of the block's audio in bytes from the start of the range.
    using Visitor = std::function<void(int64_t position, const RipBlockPointer &block)>;
    void Visit(const Visitor &visitor) const;
    // Removes the blocks that end at or before this frame, after a visit.
    void PopUntil(int32_t endFrame, const Visitor &visitor);

private:
    int64_t PositionOf(int32_t frame) const;

    const ShiftedRange range_;
    clRipBlockPool &pool_;
    std::deque<RipBlockPointer> blocks_;
    int32_t first_ = range_.Frames.Start;
    int32_t end_ = range_.Frames.Start;
};
