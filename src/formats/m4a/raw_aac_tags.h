#pragma once

#include "core/files/file.h"
#include "tags/tag.h"

// Raw AAC files have no place for tags. Players put those of MP3 files around the audio.

// In the kinds of tags that the file has, or those that the settings want for a file without any.
void ChangeRawAACTags(XFile &file, const NTag &tags, const XStrList &removed);
