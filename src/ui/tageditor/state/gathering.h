#pragma once

#include "ui/tageditor/state/intermediate.h"

#include <vector>

class ZKTEditTagsDelegate;

// Reads the regular files that the delegate takes: those named, in their order, and those in and below the
// folders, in the order of a file manager. Hidden entries, packages and links to folders are passed over
// there. Throws user_abort when the thread is aborted.
std::vector<ZKTEditTagsIntermediate> gatherFiles(const XStrList &filesOrFolders,
                                                 ZKTEditTagsDelegate &delegate);
