#pragma once

#include "tags/mp4/boxes.h"

#include <vector>

namespace lib4pm
{

// Lists the boxes of a file, of which one is its "moov". Throws unless they fill the file to its last byte:
// to edit one that was half understood would destroy audio. Only zeros or an ID3v1 tag may follow them.
std::vector<Box> CheckStructure(file_reader &reader);

// The same for boxes inside another one, in memory.
std::vector<Box> CheckChildren(ByteView boxes);

// Some programs leave such a gap behind the last box.
bool HoldsOnlyZeros(ByteView bytes);

}   // namespace lib4pm
