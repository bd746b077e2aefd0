#pragma once

#include "core/report.h"
#include "engine/tag_changes.h"

TagChanges CompareTags(const NTag &before, const NTag &after);
bool HasFields(const NTag &tags, const NTag &fields);   // with the same values, however the names are spelt

// If one of these functions fails, the file keeps its old tags.

// Replaces all tags of a file. This takes two steps, so a copy is changed first.
bool ReplaceFileTags(const XStr &path, const NTag &tags, const STNStdReport &report);
// Changes only the given fields. All other data is kept, including data that is never displayed, such as the
// identifiers, markers and objects of other programs.
bool ChangeFileTags(const XStr &path, const TagChanges &changes, const STNStdReport &report);

// Warns about fields that the file does not contain as they were written.
void ReportLostFields(const XStr &path, const NTag &written, const STNStdReport &report);
// Returns false after an error message if tags can't be written to this file format.
bool CheckTagsAreWritable(const XStr &path, const STNStdReport &report);
