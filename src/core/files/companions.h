#pragma once

#include "core/files/placement.h"
#include "core/text/string_list.h"

// Files that an encoder has named after its output, such as WavPack's correction file: all of the folder that
// differ from it only in the extension.
XStrList FindCompanions(const XStr &file);

// Moves a file and its companions to their places, under one free name as PlaceFileUnderFreeName does.
// Returns where the file is; empty with errno on failure.
[[nodiscard]] XStr PlaceWithCompanions(const XStr &file, const XStr &target,
                                       const ReplaceableFiles &replaceable);
