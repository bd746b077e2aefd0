#pragma once

#include "apps/converter/state/batch/file_filter.h"
#include "apps/converter/state/batch/folder_listing.h"
#include "apps/converter/state/batch/selection.h"

struct GatheredFiles {
    XStrList files;        // root by root; of each folder its own files, then its subfolders
    XStrList unreadable;   // checked folders that are there, but could not be listed
};

// Walks the disk for the checked files that pass the filter. A file below several roots comes once. Not for
// the main thread; ends with user_abort when its thread is aborted.
GatheredFiles gatherCheckedFiles(const XStrList &roots, const BatchSelection &selection,
                                 const ZKTFileFilter &filter, const FolderReader &reader);
