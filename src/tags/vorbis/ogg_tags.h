#pragma once

#include "core/files/file.h"
#include "tags/tag.h"

// The tags of an Ogg Vorbis or Opus file: its first stream says which it is. These throw a std::runtime_error
// that says what went wrong; the file is then as it was.

void ReadOggTags(XFile &file, NTag &tag);
void WriteOggTags(XFile &file, const NTag &tag, const XStrList &removed = {});   // other fields stay
void RemoveOggTags(XFile &file, const XStrList &names);                          // without names, all
