#pragma once

#include "formats/ape/file_layout.h"
#include "formats/framecodec/frame_codec.h"

// Frames of versions before 3.99 go to the codec library.

std::unique_ptr<FrameDecoder> OpenOldApeDecoder(const ApeFileLayout &layout);

// The frame as the library takes it, from the groups that it stands in.
XMem MakeOldApePacket(const ApeFileLayout &layout, size_t frame, const ApeFrameGroups &groups,
                      const XMem &bytes);
