#pragma once

#include "core/text/text.h"

// Returns the characters that the user doesn't want in file names, each followed by its replacement ("*"
// deletes it).
XStr FileNameReplacement();
// Each application has its own setting for this. Call this before other threads start.
void SetFileNameReplacementSetting(const wchar_t *name);
