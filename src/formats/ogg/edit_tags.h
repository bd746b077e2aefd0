#pragma once

#include "core/files/file.h"
#include "tags/tag.h"
#include "tags/vorbis/ogg_comments.h"

// Edit the tags of an Ogg file, as WriteOggTags does, together with ID3 tags that some programs write around
// it. On failure, they throw a std::runtime_error with the reason, and the file stays unchanged.
void ChangeOggFileTags(XFile &file, OggCodec preferred, const NTag &tags, const XStrList &removed);
void RemoveOggFileTags(XFile &file, OggCodec preferred);
