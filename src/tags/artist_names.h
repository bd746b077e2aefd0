#pragma once

#include "core/text/text.h"

// ID3v2.3 and some MP4 files separate artists with a slash. These functions recognise single artists whose
// names contain a slash.
bool IsArtistNameWithSlash(std::wstring_view name);   // ignores blanks and case

// Joins names that were split at their own slash.
void RestoreSlashNames(XStr &value);
