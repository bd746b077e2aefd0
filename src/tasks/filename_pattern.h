#pragma once

#include "tags/tag.h"

// Reads tags out of the paths of files: "[artist]/[album]/[track] [title]".

// The fields that a pattern is built of: how people call them, and what the pattern says.
void GetTagFieldPlaceholders(XStrList &names, XStrList &placeholders);

// What the pattern finds in the path of a file. Where the path does not fit, fields are missing.
NTag ReadTagsFromPath(const XStr &path, const XStr &pattern);
