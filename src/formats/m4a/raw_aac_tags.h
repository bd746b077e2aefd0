#pragma once

#include "core/files/file.h"
#include "tags/tag.h"

// Raw AAC has no tag format of its own. Players use those of MP3 files, before and after the audio.

// Changes the kinds of tags that the file has. If it has neither an APE nor an ID3v2 tag, the settings choose
// a further kind.
void ChangeRawAACTags(XFile &file, const NTag &tags, const XStrList &removed);
