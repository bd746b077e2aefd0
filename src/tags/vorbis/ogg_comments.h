#pragma once

#include "core/files/file.h"
#include "tags/vorbis/comments.h"

#include <functional>

// Reads and changes the comment packet of an Ogg file: the second packet of its first Vorbis, Opus or Speex
// stream. Streams of the preferred codec come first, since the file's decoder plays one of them. Changes
// affect no other packet and no other stream.

enum class OggCodec { Vorbis, Opus, Speex };

// Both throw a std::runtime_error that describes the problem. The reader sets codec to that of the stream.
VorbisComments ReadOggComments(XFile &file, OggCodec preferred, OggCodec &codec);
// Writes in place if the packet has enough padding; otherwise the whole file is replaced.
void UpdateOggComments(XFile &file, OggCodec preferred,
                       const std::function<void(VorbisComments &, OggCodec)> &change);
