#pragma once

#include "tags/matroska/segment_update.h"

namespace Matroska
{

// The data before and after the audio of a Segment, with a new SeekHead. Head has the same length as before.
struct SegmentLayout {
    XMem Head;
    int64_t AudioStart = 0;   // offset of the first Cluster in the file
    int64_t AudioEnd = 0;     // end of the last Cluster
    XMem Tail;
};

// Elements that fit are placed before the audio, starting with Info and Tracks. Tags are placed last, where
// they can grow.
SegmentLayout LayOutSegment(const Segment &segment, const Replacements &replacements);

}   // namespace Matroska
