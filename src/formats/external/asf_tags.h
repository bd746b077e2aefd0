#pragma once

#include "net/media_file.h"
#include "tags/tag.h"

// Reads the tags and pictures of an ASF file, such as Windows Media Audio. ffmpeg would report only the first
// value of each field. Returns false if tags may be missing, since the header is damaged. Timed lyrics are
// not read, but only noticed.
bool ReadASFTags(XMediaFile &file, NTag &tags, bool &hasTimedLyrics);
