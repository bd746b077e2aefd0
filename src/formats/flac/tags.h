#pragma once

#include "core/files/file.h"
#include "tags/tag.h"

// The tags of a native FLAC file: texts are Vorbis comments, pictures stand in blocks of their own. These
// throw a std::runtime_error that says what went wrong; the file is then as it was.

void WriteFlacTags(XFile &file, const NTag &tag);          // fields that the tag lacks stay
void RemoveFlacTags(XFile &file, const XStrList &names);   // without names, all
