#pragma once

#include "formats/mp3/frame_header.h"

// Whether a frame of layer II has a checksum that does not match. It covers the header and the first part of
// the audio data, which says how the rest is stored.
bool HasWrongLayerIICRC(const MPEGFrameHeader &header, std::span<const uint8_t> frame);
