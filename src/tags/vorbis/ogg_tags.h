#pragma once

#include "core/files/file.h"
#include "tags/tag.h"

// Reads and changes the tags of the first Vorbis, Opus or Speex stream of an Ogg file. On failure, the
// functions throw a std::runtime_error with the reason, and the file stays unchanged.

void ReadOggTags(XFile &file, NTag &tag);
void WriteOggTags(XFile &file, const NTag &tag, const XStrList &removed = {});   // keeps other fields
void RemoveOggTags(XFile &file, const XStrList &names);   // removes all tags if there are no names
