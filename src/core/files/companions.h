#pragma once

#include "core/files/placement.h"
#include "core/text/string_list.h"

// Finds the files that an encoder wrote next to its output, such as WavPack's correction file: all files of
// the folder with the same name and another extension.
XStrList FindCompanions(const XStr &file);

// Moves a file and its companions to the target's folder. They share one name: the target's, or the next free
// one as in PlaceFileUnderFreeName. Returns the path of the file; empty with errno on failure.
[[nodiscard]] XStr PlaceWithCompanions(const XStr &file, const XStr &target,
                                       const ReplaceableFiles &replaceable);
