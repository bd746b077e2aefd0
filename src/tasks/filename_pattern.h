#pragma once

#include "core/text/options.h"
#include "tags/tag.h"

#include <optional>

// Reads tags from the paths of files: "[artist]/[album]/[track] [title]".

// Lists the fields that a pattern can contain: their display names and their placeholders.
void GetTagFieldPlaceholders(XStrList &names, XStrList &placeholders);

XStr FilenamePattern(const XListElementValue &options);   // of [Tag From Filename]

// Returns the tags that the pattern finds in a path, or nothing if the path does not match.
std::optional<NTag> ReadTagsFromPath(const XStr &path, const XStr &pattern);

// If the path contains only the number or only the total of a track or disc, takes the other one from the old
// tags. The date of the same year is kept, too.
void KeepFullerValues(NTag &tags, const NTag &old);
