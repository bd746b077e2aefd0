#pragma once

#include "cdrip/encoding/blocks.h"
#include "cdrip/methods/shifted_reader.h"

// The frames of a shifted range that have been read but not yet handed on.
class FrameBuffer
{
public:
    FrameBuffer(const ShiftedRange &range, clRipBlockPool &pool) : range_(range), pool_(pool) {}

    FrameRange Held() const { return {first_, end_}; }
    bool IsComplete() const { return end_ == range_.Frames.End; }
    // Adds a block and tells which frames it is for; nothing when none was free yet.
    std::optional<FrameRange> Grow();
    uint8_t *Frame(int32_t frame);   // the frames of one block follow each other

    // Replaces frames by a straight line per channel between the samples next to them. Where there is none,
    // silence stands for it.
    void Interpolate(FrameRange frames);

    // Where a block's audio begins, in bytes from the start of the range.
    using Visitor = std::function<void(int64_t position, const RipBlockPointer &block)>;
    void Visit(const Visitor &visitor) const;
    void Take(int32_t endFrame, const Visitor &visitor);   // the blocks that end before or at that frame

private:
    int64_t PositionOf(int32_t frame) const;

    const ShiftedRange range_;
    clRipBlockPool &pool_;
    std::deque<RipBlockPointer> blocks_;
    int32_t first_ = range_.Frames.Start;
    int32_t end_ = range_.Frames.Start;
};
