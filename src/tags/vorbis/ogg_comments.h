#pragma once

#include "core/files/file.h"
#include "tags/vorbis/comments.h"

#include <functional>

// Reads and changes the comment packet of an Ogg file: the second packet of its first Vorbis, Opus or Speex
// stream. Changes affect no other packet and no other stream.

enum class OggCodec { Vorbis, Opus, Speex };

// Both throw a std::runtime_error that describes the problem.
VorbisComments ReadOggComments(XFile &file, OggCodec &codec);
// Writes in place if the packet has enough padding; otherwise the whole file is replaced.
void UpdateOggComments(XFile &file, const std::function<void(VorbisComments &, OggCodec)> &change);
