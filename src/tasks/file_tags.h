#pragma once

#include "core/report.h"
#include "engine/tag_changes.h"

TagChanges CompareTags(const NTag &before, const NTag &after);
// The fields that a file has not taken, or not as they were written: most formats lack some.
XStrList FindLostFields(const NTag &written, const NTag &stored);

// Whatever goes wrong in these, the old tags are still there.

// Puts tags in the place of all that a file has. That takes two steps, so it is tried on a copy.
bool ReplaceFileTags(const XStr &path, const NTag &tags, const STNStdReport &report);
// All else stays as it is, also what the container does not show, such as the identifiers, markers and
// objects of other programs.
bool ChangeFileTags(const XStr &path, const TagChanges &changes, const STNStdReport &report);

// Reports the fields that the file has not taken.
void ReportLostFields(const XStr &path, const NTag &written, const STNStdReport &report);
// Reports it when no tags can be written to such a file.
bool CanTakeTags(const XStr &path, const STNStdReport &report);
