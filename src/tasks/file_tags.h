#pragma once

#include "core/report.h"
#include "tags/tag.h"

// Puts tags in the place of all that a file has. It happens in a copy, which then takes the place of the
// file: whatever goes wrong, the old tags are still there.
bool ReplaceFileTags(const XStr &path, const NTag &tags, const STNStdReport &report);
