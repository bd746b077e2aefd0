#pragma once

#include "core/files/file.h"
#include "tags/tag.h"

// The tags of a native FLAC file: texts are Vorbis comments, pictures stand in blocks of their own. These
// throw a std::runtime_error that says what went wrong; the file is then as it was.

void ChangeFlacTags(XFile &file, const NTag &tag, const XStrList &removed);   // other fields stay
void RemoveFlacTags(XFile &file);
