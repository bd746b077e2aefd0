#pragma once

#include "core/files/placement.h"
#include "tags/tag.h"

// Each entry has "filename", a path or a URL, and may have "title", "artist", "album artist" and "length", in
// milliseconds or -1.
using Playlist = std::vector<NTag>;

// What the formats share.

// The entries that a line can name.
Playlist WritableEntries(const Playlist &entries);
int64_t EntrySeconds(const NTag &entry);
XStr EntryTitle(const NTag &entry);   // without one, the name of the file
XStr EntryPath(const NTag &entry, const XStr &playlistPath, bool absolute);
// Whether Windows-1252 would not give every path the bytes that it has on the disk.
bool HasPathsBeyondAscii(const Playlist &entries, const XStr &playlistPath, bool absolute);
// Where another file has the name, the list gets the next free one.
[[nodiscard]] bool WritePlaylistText(const XStr &path, const XStr &text, bool utf8,
                                     const ReplaceableFiles &replaceable);

// UTF-8 where the bytes are valid as that, else Windows-1252; without blanks at either end.
XStrList ReadPlaylistLines(const XMem &bytes, bool utf8);
XStr SecondsToLength(const XStr &seconds);
// Where an entry points. The base is the folder of the list, or its URL: such a list can name only what lies
// on the web, and anything else gives an empty text.
XStr ResolveEntry(XStr name, XStr base);
