#pragma once

#include "tags/id3/frames.h"
#include "tags/tag.h"

// ID3v2 frames without a field, such as the data of players. NTag contains them in one element, which only
// formats with ID3v2 tags can store. If comments or lyrics are not in English, it also contains their frames,
// since fields have no language. So it does with ratings that have a play count.

void ReadFurtherFrames(const id3parser::tag &parsed, NTag &result);
// Adds the frames, except for those that the file has already, or whose positions may not fit its audio.
void MergeFurtherFrames(id3parser::tag &parsed, const NTag &changes);
// Adds the frames of comments and lyrics that the changes contain as fields, if the tag has none. Writing the
// fields then keeps their languages.
void AddFramesWithLanguages(id3parser::tag &parsed, const NTag &changes);
// Does the same for play counts. Without a rating in the changes, the frames lose theirs.
void AddFramesWithPlayCounts(id3parser::tag &parsed, const NTag &changes);
XStrList ListFurtherFrames(const NTag &source);   // their names, such as "PRIV"
