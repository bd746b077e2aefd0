#pragma once

#include "core/report.h"
#include "engine/tag_changes.h"

TagChanges CompareTags(const NTag &before, const NTag &after);

// Whatever goes wrong in these, the old tags are still there.

// Puts tags in the place of all that a file has. That takes two steps, so it is tried on a copy.
bool ReplaceFileTags(const XStr &path, const NTag &tags, const STNStdReport &report);
// Writes what differs between the tags that the file was read with and the new ones. All else stays as it
// is, also what the container does not show, such as the identifiers, markers and objects of other programs.
bool EditFileTags(const XStr &path, const NTag &before, const NTag &after, const STNStdReport &report);
bool ChangeFileTags(const XStr &path, const TagChanges &changes, const STNStdReport &report);
