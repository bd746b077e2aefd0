#pragma once

#include "tags/mp4/mp4file.h"

namespace lib4pm
{

// Reads the chapter list in a "udta" box.
void ParseChapterList(file_reader &reader, const Box &udta, std::vector<Chapter> &chapters);

// Reads the chapters that are stored as the samples of a text track, unless the list above has more.
void ReadChapterTrack(file_reader &reader, mp4file &file);

}   // namespace lib4pm
