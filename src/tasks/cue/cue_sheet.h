#pragma once

#include "tags/tag.h"

#include <functional>

// The text of a CUE sheet for one file that holds all audio tracks of a CD. The album's tags have the table
// of contents; those of a track are asked for by its number.
XStr MakeCueSheet(const XStr &audioFile, const NTag &album,
                  const std::function<NTag(int track)> &readTrackTags);
