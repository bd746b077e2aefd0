#pragma once

#include "formats/framecodec/frame_codec.h"

// Makes a packet of uncompressed samples.
XMem PackUncompressed(const FrameFormat &format, const void *samples, size_t blocks);

// Some encoders omit the end element of uncompressed packets. Returns such a packet with the element added,
// or nothing for all other packets.
XMem WithEndElement(std::span<const uint8_t> packet, const FrameFormat &format, uint32_t blocksPerPacket);
// Whether the packet states a length of 0. Some encoders end a file with such a packet, which the library
// rejects.
bool IsEmptyPacket(std::span<const uint8_t> packet);
