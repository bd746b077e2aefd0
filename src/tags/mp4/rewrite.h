#pragma once

#include "core/files/file.h"
#include "tags/mp4/structure.h"

namespace lib4pm
{

// Room that a new "moov" can take.
inline bool IsFree(const Box &box)
{
    return box.Type == "free"_box || box.Type == "moov"_box;
}

// From here on distances count: fragments and their index give places relative to their own.
inline bool IsMedia(const Box &box)
{
    return box.Type == "mdat"_box || box.Type == "moof"_box || box.Type == "sidx"_box;
}

XMem MakeMoovBox(ByteView payload);
XMem MakeFreeBox(uint64_t size);   // 0 makes none

// Puts a new file in the place of the old one. The new "moov" and the padding stand in front of one of the
// boxes, the others in their order, without the old "moov" and its free space.
void RewriteFile(const XFile &file, file_reader &reader, const std::vector<Box> &boxes, size_t boxBehindMoov,
                 ByteView moovPayload, uint64_t padding);

}   // namespace lib4pm
