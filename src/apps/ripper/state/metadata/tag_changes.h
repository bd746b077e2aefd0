#pragma once

#include "tags/tag.h"

// Changes those fields of the target, and only those, that differ between two versions of a tag.
void carryOverChanges(const NTag &before, const NTag &after, NTag &target);
