#pragma once

#include "tags/playlists/playlist.h"

// Writes Windows-1252 if all paths are ASCII and it has all characters of the titles, otherwise UTF-8. Paths
// inside the playlist's folder become relative unless keepPaths is set.
[[nodiscard]] bool PlsWriteFile(const Playlist &entries, const XStr &path, bool keepPaths,
                                bool forceUTF8 = false, const ReplaceableFiles &replaceable = {});
// Returns false if the text is not a PLS playlist. See ResolveEntry for base.
bool PlsReadFromMemory(Playlist &entries, const XMem &bytes, const XStr &base = {});
