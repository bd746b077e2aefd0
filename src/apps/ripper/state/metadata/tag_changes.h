#pragma once

#include "tags/tag.h"

// Applies the differences between two versions of a tag to the target. All other fields of the target stay
// unchanged.
void applyTagChanges(const NTag &before, const NTag &after, NTag &target);
