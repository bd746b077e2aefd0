#pragma once

#include "tags/tag.h"

#include <optional>

// Reads tags out of the paths of files: "[artist]/[album]/[track] [title]".

// The fields that a pattern is built of: how people call them, and what the pattern says.
void GetTagFieldPlaceholders(XStrList &names, XStrList &placeholders);

// What the pattern finds in the path of a file. Nothing when the path does not fit.
std::optional<NTag> ReadTagsFromPath(const XStr &path, const XStr &pattern);

// A track or disc keeps the number or the total that the file has already, where the path gives only the
// other.
void KeepNumbersAndTotals(NTag &tags, const NTag &old);
