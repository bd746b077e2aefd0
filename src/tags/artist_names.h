#pragma once

#include "core/text/text.h"

// ID3v2.3 and some MP4 files put a slash between the names of several artists. These tell a list of artists
// from one artist whose name has a slash of its own.
bool IsArtistNameWithSlash(std::wstring_view name);   // blanks and case make no difference

// Puts the slashes back into the names of a value that were taken for several artists each.
void RestoreSlashNames(XStr &value);
