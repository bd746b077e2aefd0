#pragma once

#include "tags/mp4/mp4file.h"

namespace lib4pm
{

// Reads the chapters that stand as a list in a "udta" box.
void ParseChapterList(file_reader &reader, const Box &udta, std::vector<Chapter> &chapters);

// Reads the chapters that an audio track keeps as texts in another track, unless the list knows more.
void ReadChapterTrack(file_reader &reader, mp4file &file);

}   // namespace lib4pm
