#pragma once

#include "metadata/disc_metadata.h"

// Applies the differences between two versions of a tag to the target. All other fields of the target stay
// unchanged.
void applyTagChanges(const NTag &before, const NTag &after, NTag &target);
// The same for the tags and the track numbers of a disc. Texts from a search only fill gaps of the target.
void applyDiscChanges(const DiscMetadata &before, const DiscMetadata &after, DiscMetadata &target);

// Call this after the user has typed or pasted texts. The tags then tell them from those of a lookup.
void markTypedTexts(const TrackTags &before, TrackTags &edited);
bool isTypedText(const NTag &tag, const XStr &field, const XStr &text);
// Call this after a command has changed texts, such as "Swap Artist and Title". Typed ones stay typed ones.
void followTypedTexts(const TrackTags &before, TrackTags &edited);
// Returns whether the disc has typed texts or ratings that the next tags lack. If there are none yet, since a
// lookup is to bring them, all typed texts would be lost, and so would a release that the user has chosen. A
// cover that the user has chosen only counts if the next tags are missing or empty, since others leave it
// alone.
bool wouldLoseEdits(const DiscMetadata &disc, const TrackTags &next = {});
