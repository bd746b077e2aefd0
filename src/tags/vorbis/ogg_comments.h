#pragma once

#include "core/files/file.h"
#include "tags/pending_edit.h"
#include "tags/vorbis/comments.h"

#include <functional>

// Reads and changes the comment packet of an Ogg file: the second packet of its first Vorbis, Opus or Speex
// stream. Streams of the preferred codec come first, since the file's decoder plays one of them. Changes
// affect no other packet and no other stream.

enum class OggCodec { Vorbis, Opus, Speex };

// Both throw a std::runtime_error that describes the problem. The reader sets codec to that of the stream.
VorbisComments ReadOggComments(XFile &file, OggCodec preferred, OggCodec &codec);
// Another edit of the file that is made together with that of the comments, or not at all. Returns false if
// it fails.
using FurtherOggEdit = std::function<bool(PendingEdit &)>;
// If the number of pages changes, all later ones get new numbers, so that a new file replaces the old one.
void UpdateOggComments(XFile &file, OggCodec preferred,
                       const std::function<void(VorbisComments &, OggCodec)> &change,
                       const FurtherOggEdit &editFurther = {});
