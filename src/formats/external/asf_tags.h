#pragma once

#include "net/media_file.h"
#include "tags/tag.h"

// Reads the tags and pictures of an ASF file, such as Windows Media Audio. ffmpeg would report only the first
// value of each field. Throws a std::runtime_error when the tags are damaged.
NTag ReadASFTags(XMediaFile &file);
