#pragma once

#include "core/files/file.h"
#include "tags/tag.h"
#include "tags/vorbis/ogg_comments.h"

// Reads and changes the tags of the first Vorbis, Opus or Speex stream of an Ogg file, preferably of the
// given codec. On failure, the functions throw a std::runtime_error with the reason, and the file stays
// unchanged.

void ReadOggTags(XFile &file, OggCodec preferred, NTag &tag);
// Keeps other fields.
void WriteOggTags(XFile &file, OggCodec preferred, const NTag &tag, const XStrList &removed = {},
                  const FurtherOggEdit &editFurther = {});
// Removes all tags if there are no names.
void RemoveOggTags(XFile &file, OggCodec preferred, const XStrList &names,
                   const FurtherOggEdit &editFurther = {});
