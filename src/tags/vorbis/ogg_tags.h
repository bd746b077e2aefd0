#pragma once

#include "core/files/file.h"
#include "tags/tag.h"

// The tags of the first Vorbis, Opus or Speex stream of an Ogg file. These throw a std::runtime_error that
// says what went wrong; the file is then as it was.

void ReadOggTags(XFile &file, NTag &tag);
void WriteOggTags(XFile &file, const NTag &tag, const XStrList &removed = {});   // other fields stay
void RemoveOggTags(XFile &file, const XStrList &names);                          // without names, all
