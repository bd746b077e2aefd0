#pragma once

#include "formats/framecodec/frame_codec.h"

// A packet that holds the samples as they are.
XMem PackUncompressed(const FrameFormat &format, const void *samples, size_t blocks);

// Some encoders leave out the mark behind the last element of such packets. Answers the packet with it, or
// nothing when this is none of them.
XMem WithEndMark(std::span<const uint8_t> packet, const FrameFormat &format, uint32_t blocksPerPacket);
// Whether it says that it has no frames. Some encoders end with one, which the library refuses.
bool IsEmptyPacket(std::span<const uint8_t> packet);
