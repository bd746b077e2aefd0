#pragma once

#include "tags/tag.h"

// Applies the differences between two versions of a tag to the target. All other fields of the target stay
// unchanged.
void applyTagChanges(const NTag &before, const NTag &after, NTag &target);

// Removes the sort names of names that the user has edited. Players would still sort the song by them.
void removeOldSortNames(const NTag &before, NTag &edited);
