#pragma once

#include "core/files/placement.h"

// Writes new files whose names the program chooses, such as pictures and playlists. A file gets the target's
// name or the next free one ("Folder (2).jpg"). The functions return its path; empty with errno on failure.
// If a file with one of these names has the same contents already, that one is used: all workers of an album
// write the same picture. If the user refused to replace the file that has the next name, nothing is written.
[[nodiscard]] XStr WriteUnderFreeName(const void *bytes, size_t size, const XStr &target,
                                      const ReplaceableFiles &replaceable = {});
[[nodiscard]] XStr CopyUnderFreeName(const XStr &source, const XStr &target,
                                     const ReplaceableFiles &replaceable = {});

// Returns the path of an existing file: the given one, or another whose name differs from it only in case. If
// there is none, the given path.
XStr FindFileInAnyCase(const XStr &path);

// Returns the first of "Folder.jpg", "Folder (2).jpg" and so on that has the contents of the source; empty if
// none has.
XStr FindSameContents(const XStr &source, const XStr &target);

bool HaveSameContents(std::wstring_view a, std::wstring_view b);
