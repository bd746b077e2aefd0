#pragma once

#include "core/files/file.h"
#include "tags/vorbis/comments.h"

#include <functional>

// The comment packet of an Ogg file: the second packet of its first Vorbis, Opus or Speex stream. A change
// touches no packet beside it, and no other stream of the file.

enum class OggCodec { Vorbis, Opus, Speex };

// These throw a std::runtime_error that says what is wrong with the file.
VorbisComments ReadOggComments(XFile &file, OggCodec &codec);
// In place where the packet has enough free space; else the file is replaced as a whole.
void UpdateOggComments(XFile &file, const std::function<void(VorbisComments &, OggCodec)> &change);
