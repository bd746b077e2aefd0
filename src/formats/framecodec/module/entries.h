#pragma once

#include "formats/framecodec/frame_codec.h"

// What the program looks up in the module, by names without decoration.
extern "C" {
FrameDecoder *MakeFrameDecoder(FrameCodec codec, const XMem &configuration, const FrameFormat &format);
FrameEncoder *MakeFrameEncoder(const FrameFormat &format);
}
