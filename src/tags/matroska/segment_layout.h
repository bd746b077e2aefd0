#pragma once

#include "tags/matroska/segment_update.h"

namespace Matroska
{

// The data of a Segment around its audio, with a new SeekHead. The head is as long as the old one.
struct SegmentLayout {
    XMem Head;
    int64_t AudioStart = 0;   // of the first Cluster in the file
    int64_t AudioEnd = 0;     // of the last one
    XMem Tail;
};

// What fits goes before the audio, Info and Tracks first; Tags go last, where they can grow.
SegmentLayout LayOutSegment(const Segment &segment, const Replacements &replacements);

}   // namespace Matroska
