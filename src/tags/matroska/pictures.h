#pragma once

#include "tags/matroska/segment_update.h"
#include "tags/tag.h"

// Pictures are stored as attached files. The file name contains the picture type: cover.jpg, back.png.
namespace Matroska
{

void ReadPictures(const Segment &segment, NTag &tag);

// Both functions add the new Attachments element to the replacements if it has changed.
void ReplacePictures(const Segment &segment, const NTag &tag, const XStrList &removed,
                     Replacements &replacements);   // replaces pictures with the same types
void RemovePictures(const Segment &segment, const XStrList &names,
                    Replacements &replacements);   // removes all pictures if there are no names

}   // namespace Matroska
