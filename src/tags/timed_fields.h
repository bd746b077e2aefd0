#pragma once

#include "tags/tag.h"

// Fields that count time in the audio: chapters as Ogg and FLAC files have them (CHAPTER002=00:05:00.000 and
// CHAPTER002NAME=Home), and lyrics whose lines begin with a time ([01:02.50]).

bool HasChapters(const NTag &tags);   // a single one at the start divides nothing
// Removes the chapters that begin at this time or later. Returns whether there were any.
bool RemoveChapters(NTag &tags, int64_t startMs);
// Removes the times and keeps the text. Returns whether there were any.
bool RemoveLyricsTimes(NTag &tags);
