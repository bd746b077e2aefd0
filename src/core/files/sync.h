#pragma once

#include "core/text/text.h"

// Puts a file on its disk, and its name too. On failure errno says why.
[[nodiscard]] bool SyncWithFolder(const XStr &path);
