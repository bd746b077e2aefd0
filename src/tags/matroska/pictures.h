#pragma once

#include "tags/matroska/segment_update.h"
#include "tags/tag.h"

// Pictures are attached files. The name of the file tells what it shows: cover.jpg, back.png.
namespace Matroska
{

void ReadPictures(const Segment &segment, NTag &tag);

// Each adds the new Attachments to the replacements, if they differ from the old ones.
void ReplacePictures(const Segment &segment, const NTag &tag, const XStrList &removed,
                     Replacements &replacements);   // of the same types, and the removed ones
void RemovePictures(const Segment &segment, const XStrList &names,
                    Replacements &replacements);   // no names: all

}   // namespace Matroska
