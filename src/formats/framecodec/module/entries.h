#pragma once

#include "formats/framecodec/frame_codec.h"

// The functions that frame_codec.cpp looks up by name in the loaded module.
extern "C" {
FrameDecoder *MakeFrameDecoder(FrameCodec codec, const XMem &configuration, const FrameFormat &format);
FrameEncoder *MakeFrameEncoder(const FrameFormat &format);
}
