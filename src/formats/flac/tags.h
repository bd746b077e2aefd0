#pragma once

#include "core/files/file.h"
#include "tags/tag.h"

// Edit the tags of a native FLAC file: texts are Vorbis comments, and each picture has a metadata block. On
// failure these functions throw a std::runtime_error with the reason and leave the file unchanged. ID3 tags
// that some programs write around the file are changed, too.

// Removes the named fields, then writes those of the tag. Other fields are kept.
void ChangeFlacTags(XFile &file, const NTag &tag, const XStrList &removed);
void RemoveFlacTags(XFile &file);
