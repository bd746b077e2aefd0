#pragma once

#include "formats/ape/file_layout.h"
#include "formats/framecodec/frame_codec.h"

// Frames of versions before 3.99 are decoded by the codec library.

std::unique_ptr<FrameDecoder> OpenOldApeDecoder(const ApeFileLayout &layout);

// Makes the packet that the library expects from the groups that contain the frame.
XMem MakeOldApePacket(const ApeFileLayout &layout, size_t frame, const ApeFrameGroups &groups,
                      const XMem &bytes);
