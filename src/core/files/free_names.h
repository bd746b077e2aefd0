#pragma once

#include "core/files/placement.h"

// New files that the program names, such as pictures and playlists. Each gets the name or the next free one,
// "Folder (2).jpg", which the functions return; empty with errno on failure. Where one of these names has a
// file with the same contents, that one will do: the workers of an album all write its picture.
[[nodiscard]] XStr WriteUnderFreeName(const void *bytes, size_t size, const XStr &target,
                                      const ReplaceableFiles &replaceable = {});
[[nodiscard]] XStr CopyUnderFreeName(const XStr &source, const XStr &target,
                                     const ReplaceableFiles &replaceable = {});

bool HaveSameContents(std::wstring_view a, std::wstring_view b);
