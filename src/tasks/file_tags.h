#pragma once

#include "core/report.h"
#include "tags/tag.h"

// What turns one tag into another: first the names are removed, then the elements written.
struct TagChanges {
    NTag Written;
    XStrList Removed;

    bool IsEmpty() const { return Written.Tags.empty() && Removed.IsEmpty(); }
};

TagChanges CompareTags(const NTag &before, const NTag &after);

// Whatever goes wrong in these, the old tags are still there: what takes more than one step is done to a
// copy, which then takes the place of the file.

// Puts tags in the place of all that a file has.
bool ReplaceFileTags(const XStr &path, const NTag &tags, const STNStdReport &report);
// Writes what differs between the tags that the file was read with and the new ones. All else stays as it
// is, also what the container does not show, such as the identifiers, markers and objects of other programs.
bool EditFileTags(const XStr &path, const NTag &before, const NTag &after, const STNStdReport &report);
bool ChangeFileTags(const XStr &path, const TagChanges &changes, const STNStdReport &report);
