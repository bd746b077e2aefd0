#pragma once

#include "core/files/placement.h"
#include "tags/tag.h"

// Each entry has the field "filename" with a path or URL, and optionally "title", "artist", "album artist"
// and "length" (in milliseconds, or -1).
using Playlist = std::vector<NTag>;

// Fields for the comments of the user or another program, each line after its line break: those before an
// entry, and those that follow the last one.
constexpr const wchar_t *CommentsField = L"_comments";
constexpr const wchar_t *EndCommentsField = L"_endcomments";

// Functions for all playlist formats.

// Returns the entries that can be written to one line.
Playlist WritableEntries(const Playlist &entries);
int64_t EntrySeconds(const NTag &entry);
XStr EntryTitle(const NTag &entry);   // the name of the file if there is no title
XStr EntryPath(const NTag &entry, const XStr &playlistPath, bool absolute);
// Returns whether a path has characters beyond ASCII.
bool HasPathsBeyondAscii(const Playlist &entries, const XStr &playlistPath, bool absolute);
// Returns whether a playlist has letters in UTF-8. Programs that read its comments then expect them so.
bool HasUTF8Letters(const XStr &path);
// If another file has this name, the next free name is used.
[[nodiscard]] bool WritePlaylistText(const XStr &path, const XStr &text, bool utf8,
                                     const ReplaceableFiles &replaceable);

// Without utf8, text that is no valid UTF-8 is decoded as Windows-1252. Otherwise its bytes are kept, since
// they may belong to file names. Removes blanks around each line.
XStrList ReadPlaylistLines(const XMem &bytes, bool utf8);
XStr SecondsToLength(const XStr &seconds);
// Returns the path or URL of an entry. base is the folder or the URL of the playlist. A playlist from the
// internet can contain only http and https URLs; other entries return an empty text.
XStr ResolveEntry(XStr name, XStr base);
bool IsPlaylist(const XStr &path);   // of a format that ReadPlaylistFile reads
// Returns the paths and URLs in an M3U or PLS file; nothing if it can't be read.
XStrList ReadPlaylistFile(const XStr &path);
