#pragma once

#include "core/files/placement.h"

// A file of a batch that is arranged.
struct ArrangedFile {
    XStr Place;
    XStr Target;   // its place if it is not to be moved
    XStr Origin;   // set if a worker has moved the file already
    XStr Album;

    const XStr &Source() const { return Origin.IsEmpty() ? Place : Origin; }
};

// Why files stay where they are.
struct BlockedFiles {
    enum class Reason { SameTarget, TakenTarget, Album } Why;
    std::vector<ArrangedFile> Files;
};

// Removes the files from the list that can't be moved, and returns them by reason. Also removes those that
// another file of the list replaces. If several files would get the same name, none of them is moved. Files
// of one album that would move from one folder to another stay together: otherwise the album would be torn
// apart, or the tracks of two discs mixed. Only those that replace a file are moved in any case, since the
// user agreed to that.
std::vector<BlockedFiles> TakeOutBlockedFiles(std::vector<ArrangedFile> &files,
                                              const ReplaceableFiles &replaceable);
