#pragma once

#include "tags/mp4/boxes.h"

#include <vector>

namespace lib4pm
{

// The boxes of a file and what is wrong with them.
struct FileStructure {
    std::vector<Box> Boxes;
    std::vector<XStr> Findings;    // texts for the user
    std::vector<XStr> Obstacles;   // those findings that make an edit dangerous
};
FileStructure ScanStructure(file_reader &reader);

// Returns the boxes of a file, one of which is its "moov". Throws unless they fill the whole file, because
// editing a file that is only partly understood could destroy audio. Only zeros or an ID3v1 tag may follow
// the last box.
std::vector<Box> CheckStructure(file_reader &reader);

// Does the same for the boxes inside another one, in memory.
std::vector<Box> CheckChildren(ByteView boxes);

// Some programs leave zeros after the last box.
bool HoldsOnlyZeros(ByteView bytes);

}   // namespace lib4pm
