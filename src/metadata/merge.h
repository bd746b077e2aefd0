#pragma once

#include "metadata/disc_metadata.h"

// Takes each field from the first candidate that has it. With `byMajority`, a value that more candidates
// share, whatever its case, goes first.
TrackTags MergeCandidates(const std::vector<const TrackTags *> &candidates, bool byMajority);

enum class ExistingText {
    Removed,    // also where nothing was found
    Replaced,   // where something was found
    Kept,       // only gaps are filled; a default title is a gap
};

// Writes found tags and pictures into a disc's. Ratings, measured fields, the disc's own codes and pictures
// of other types always stay.
void ApplyFoundTags(TrackTags &tracks, TrackTags found, const DiscRecord &disc, ExistingText existing);

// Whether a field is the user's or the disc's own, and no provider's answer removes it.
bool StaysWithDisc(std::wstring_view field);

void AddFrontCover(TrackTags &tracks, const XMem &bytes);   // nothing for no bytes
