/*
 * Holds the audio of a shifted range in a queue of blocks, where frames can still be rewritten
 * until their block is popped. Blocks are appended at the end and leave at the front, and the two
 * frame numbers that bound the queue move along. Callers address frames of the disc, but visitors
 * get byte offsets in the range, which begins `Skip` bytes into its first frame.
 */
#include "cdrip/methods/frame_buffer.h"

#include "core/byte_order.h"

#include <algorithm>

int64_t FrameBuffer::PositionOf(int32_t frame) const
{
    // With a Skip of 100, the first frame would start at -100 and is clamped to 0; the second
    // starts at 2352 - 100 = 2252.
    return std::clamp<int64_t>(int64_t{frame - range_.Frames.Start} * CDBytesPerFrame - range_.Skip, 0,
                               range_.Bytes);
}

std::optional<FrameRange> FrameBuffer::TryAddBlock()
{
    RipBlockPointer block = pool_.Acquire(blocks_.size());
    if (!block)
        return std::nullopt;
    const FrameRange frames{end_, std::min(end_ + STRipBlock::Frames, range_.Frames.End)};
    block->Audio = std::span(block->Data)
                       .subspan(frames.Start == range_.Frames.Start ? range_.Skip : 0,
                                PositionOf(frames.End) - PositionOf(frames.Start));
    blocks_.push_back(std::move(block));
    end_ = frames.End;
    return frames;
}

uint8_t *FrameBuffer::Frame(int32_t frame)
{
    // The division works because only the last block can be shorter. The frame has to be in the
    // buffer.
    const int32_t index = frame - first_;
    return blocks_[index / STRipBlock::Frames]->Data + index % STRipBlock::Frames * CDBytesPerFrame;
}

void FrameBuffer::Interpolate(FrameRange frames)
{
    const auto sampleAt = [this](int32_t frame, int byte) -> int64_t {
        return Buffered().Contains(frame) ? ReadLittleEndian<int16_t>(Frame(frame) + byte) : 0;
    };
    // The extra step keeps the line from reaching `to` within the gap: for one frame from 0 to
    // 589, the 588 samples become 1 to 588.
    const int64_t steps = int64_t{frames.Count()} * CDSamplesPerFrame + 1;
    for (const int channel : {0, 2}) {
        const int64_t from = sampleAt(frames.Start - 1, CDBytesPerFrame - CDBytesPerSample + channel);
        const int64_t to = sampleAt(frames.End, channel);
        int64_t step = 0;
        for (int32_t frame = frames.Start; frame < frames.End; ++frame) {
            uint8_t *const bytes = Frame(frame);
            for (int at = channel; at < CDBytesPerFrame; at += CDBytesPerSample) {
                const int64_t value = from + (to - from) * ++step / steps;
                bytes[at] = static_cast<uint8_t>(value);
                bytes[at + 1] = static_cast<uint8_t>(value >> 8);
            }
        }
    }
}

void FrameBuffer::Visit(const Visitor &visitor) const
{
    int32_t frame = first_;
    for (const RipBlockPointer &block : blocks_) {
        visitor(PositionOf(frame), block);
        frame += STRipBlock::Frames;
    }
}

void FrameBuffer::PopUntil(int32_t endFrame, const Visitor &visitor)
{
    // The last block may hold fewer frames, so its end is limited to end_.
    while (!blocks_.empty() && std::min(first_ + STRipBlock::Frames, end_) <= endFrame) {
        visitor(PositionOf(first_), blocks_.front());
        blocks_.pop_front();
        first_ = std::min(first_ + STRipBlock::Frames, end_);
    }
}
