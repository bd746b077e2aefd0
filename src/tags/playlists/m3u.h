#pragma once

#include "tags/playlists/playlist.h"

// Writes Windows-1252 if all paths are ASCII and it has all letters of the titles, otherwise UTF-8. ".m3u8"
// files are always UTF-8.
[[nodiscard]] bool WriteM3UPlaylist(const Playlist &entries, const XStr &path, bool extended, bool absolute,
                                    bool forceUTF8, const ReplaceableFiles &replaceable = {});
// See ResolveEntry for base.
bool ReadM3UPlaylist(Playlist &entries, const XMem &bytes, bool utf8, const XStr &base);
