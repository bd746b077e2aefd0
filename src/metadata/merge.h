#pragma once

#include "metadata/disc_metadata.h"

// Takes each field from the first candidate that has it. With `byMajority`, the value that most candidates
// agree on is taken, ignoring case.
TrackTags MergeCandidates(const std::vector<const TrackTags *> &candidates, bool byMajority);

enum class ExistingText {
    Removed,    // even if nothing was found for the field
    Replaced,   // if something was found for the field
    Kept,       // only missing fields and default titles are replaced
};

// Removes names that are typed for a whole disc before its titles are known, if the found ones contain them:
// words for a search, the part that was typed until the answer came, and "Various Artists" as the artist.
void RemoveIncompleteNames(TrackTags &tracks, const TrackTags &found);

// Writes found tags and pictures to the tracks of a disc. Ratings, measured fields, codes that were read from
// the disc and pictures of other types are always kept.
void ApplyFoundTags(TrackTags &tracks, TrackTags found, const DiscRecord &disc, ExistingText existing);

// Returns whether lookups never replace this field: a rating, or a code that was read from the disc.
bool IsNeverReplaced(const XStr &name, const DiscRecord &disc, size_t index);

// Returns whether lookups never remove this field, because it belongs to the user or to this disc.
bool IsKeptByLookups(std::wstring_view field);

void AddFrontCover(TrackTags &tracks, const XMem &bytes);   // ignores an empty picture
