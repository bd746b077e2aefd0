#pragma once

#include "core/files/file.h"
#include "tags/mp4/structure.h"

namespace lib4pm
{

// Returns whether a new "moov" box can use this space.
inline bool HasRoomForMoov(const Box &box)
{
    return box.Type == "free"_box || box.Type == "moov"_box;
}

// Returns whether a box has relative offsets, as fragments and their index do. From the first such box on,
// distances between boxes must be kept.
inline bool IsMedia(const Box &box)
{
    return box.Type == "mdat"_box || box.Type == "moof"_box || box.Type == "sidx"_box;
}

constexpr uint64_t HeaderSize = 8;   // of the boxes that these functions make
XMem MakeMoovBox(ByteView payload);
XMem MakeFreeBox(uint64_t size);   // returns nothing for 0

// Replaces the file with a rewritten one. The new "moov" box and the padding come before the given box. The
// other boxes keep their order; the old "moov" box and its free space are removed.
void RewriteFile(const XFile &file, file_reader &reader, const std::vector<Box> &boxes, size_t boxAfterMoov,
                 ByteView moovPayload, uint64_t padding);

}   // namespace lib4pm
