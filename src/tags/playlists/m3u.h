#pragma once

#include "tags/playlists/playlist.h"

// Writes Windows-1252, or UTF-8 for ".m3u8" files and if a path has non-ASCII characters.
[[nodiscard]] bool WriteM3UPlaylist(const Playlist &entries, const XStr &path, bool extended, bool absolute,
                                    bool forceUTF8, const ReplaceableFiles &replaceable = {});
// See ResolveEntry for base.
bool ReadM3UPlaylist(Playlist &entries, const XMem &bytes, bool utf8, const XStr &base);
