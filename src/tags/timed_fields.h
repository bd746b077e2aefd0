#pragma once

#include "tags/tag.h"

// Fields that count time in the audio: chapters as Ogg and FLAC files have them (CHAPTER002=00:05:00.000 and
// CHAPTER002NAME=Home).

bool HasChapters(const NTag &tags);   // a single one at the start divides nothing
