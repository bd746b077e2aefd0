#pragma once

#include "tags/playlists/playlist.h"

// The text is Windows-1252 where that serves, else UTF-8. Unless paths are kept, those inside of the list's
// folder become relative.
[[nodiscard]] bool PlsWriteFile(const Playlist &entries, const XStr &path, bool keepPaths,
                                const ReplaceableFiles &replaceable = {});
// False when the text is no PLS playlist. For the base see ResolveEntry.
bool PlsReadFromMemory(Playlist &entries, const XMem &bytes, const XStr &base = {});
