#pragma once

#include "ui/tageditor/state/intermediate.h"

#include <vector>

class ZKTEditTagsDelegate;

// What was left out of the chosen folders, for the user.
struct LeftOutFiles {
    XStrList unreadable;   // named files that don't exist, and folders
    XStrList hidden;       // songs whose names begin with a dot
};

// Reads the regular files that the delegate accepts: the named files in their order, and the files in folders
// and their subfolders in the order of a file manager. In folders, hidden entries, packages and links to
// folders are skipped. Throws user_abort when the thread is aborted.
std::vector<ZKTEditTagsIntermediate> loadFiles(const XStrList &filesOrFolders, ZKTEditTagsDelegate &delegate,
                                               LeftOutFiles &leftOut);
