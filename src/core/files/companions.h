#pragma once

#include "core/files/placement.h"
#include "core/text/string_list.h"

#include <optional>
#include <vector>

// A finished file and the path that it will get. If there is no file, an older one is removed from that path.
struct FileToPlace {
    XStr Finished;
    XStr Target;
    bool IsCopied = false;   // the finished file stays, and its copy gets the path
};

// Places files that belong together as PlaceFile does, all or none. After a failure, the finished files and
// the old ones are where they were. Only if some originals on another volume were deleted and a later one
// can't be, all new files stay. Returns the target that failed, with errno; empty on success.
[[nodiscard]] XStr PlaceTogether(const std::vector<FileToPlace> &files, const ReplaceableFiles &replaceable);

// Returns the path of the correction file of a WavPack file, which is lossy without it. If there is one, its
// extension may be in upper or lower case. Otherwise it is the path for a new one.
XStr GetCorrectionPath(const XStr &path);
XStr FindCorrectionFile(const XStr &path);   // empty if there is none, and for other formats

// Finds the files that an encoder wrote next to its output, such as WavPack's correction file: all files of
// the folder with the same name and another extension. Returns nothing, with errno, if the folder can't be
// read.
std::optional<XStrList> FindCompanions(const XStr &file);

// Moves a file and its companions to the target's folder, all or none. They share one name: the target's, or
// the next free one as in PlaceFileUnderFreeName. Returns the path of the file; empty with errno on failure.
[[nodiscard]] XStr PlaceWithCompanions(const XStr &file, const XStr &target,
                                       const ReplaceableFiles &replaceable);
