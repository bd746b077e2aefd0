#pragma once

#include "net/media_file.h"
#include "tags/tag.h"

// The tags and pictures of an ASF file, such as Windows Media Audio: ffmpeg gives only the first of a field's
// values. Throws a std::runtime_error when they are damaged.
NTag ReadASFTags(XMediaFile &file);
