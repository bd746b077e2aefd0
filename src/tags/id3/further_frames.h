#pragma once

#include "tags/id3/frames.h"
#include "tags/tag.h"

// ID3v2 frames without a field, such as the data of players. NTag contains them in one element, which only
// formats with ID3v2 tags can store. If comments or lyrics are not in English, it also contains their frames,
// since fields have no language. So it does with ratings that have a play count, or come from several
// players.

void ReadFurtherFrames(const id3parser::tag &parsed, NTag &result);
// Adds the frames, except for those that the file has already, or whose positions may not fit its audio. Does
// the same for fields with objects.
void MergeFurtherFrames(id3parser::tag &parsed, const NTag &changes);
// Adds the frames of comments and lyrics that the changes contain as fields, if the tag has none. Writing the
// fields then keeps their languages.
void AddFramesWithLanguages(id3parser::tag &parsed, const NTag &changes);
// Does the same for the ratings and play counts of players. Without a rating in the changes, the frames lose
// theirs.
void AddFramesOfPlayers(id3parser::tag &parsed, const NTag &changes);
// Returns fields for the cue points of a DJ program, which also reads them in tags of other formats.
NTag FieldsOfObjects(const NTag &source);
bool HoldsObject(const STInternalTag &element);   // true for such a field
// Removes the frames and fields of DJ programs that hold positions in the audio, after an effect has moved
// it. Returns whether there were any.
bool RemoveCuePoints(NTag &tags);

inline constexpr wchar_t ForeignCuePoints[] = L"cue points";
// Returns the names of frames, such as "PRIV", or ForeignCuePoints for those that have no such field. Objects
// with a field are left out.
XStrList ListFurtherFrames(const NTag &source);
