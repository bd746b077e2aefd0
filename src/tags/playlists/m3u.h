#pragma once

#include "tags/playlists/playlist.h"

// The text is Windows-1252, unless the file is an ".m3u8" or names a path that is not ASCII.
[[nodiscard]] bool WriteM3UPlaylist(const Playlist &entries, const XStr &path, bool extended, bool absolute,
                                    bool forceUTF8, const ReplaceableFiles &replaceable = {});
// For the base see ResolveEntry.
bool ReadM3UPlaylist(Playlist &entries, const XMem &bytes, bool utf8, const XStr &base);
