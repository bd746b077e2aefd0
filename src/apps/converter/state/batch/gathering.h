#pragma once

#include "apps/converter/state/batch/file_filter.h"
#include "apps/converter/state/batch/folder_listing.h"
#include "apps/converter/state/batch/selection.h"

struct GatheredFiles {
    XStrList files;        // in the order of the roots; the files of a folder precede those of its subfolders
    XStrList unreadable;   // checked folders that exist but could not be read
    XStrList missing;      // checked folders that do not exist, or are on a disk that is not mounted
    XStrList missingFiles;   // that were checked one by one, and are no longer in their folder
    XStrList hidden;         // audio files in checked folders whose names begin with a dot; they are left out
    size_t playlists = 0;    // in checked folders without songs
    bool hasFilteredFiles = false;   // there are checked files that don't pass the filter
};

// Searches the roots for checked files that pass the filter. Files that belong to several roots are listed
// once. Don't call this on the main thread. Throws user_abort if the thread is aborted.
GatheredFiles gatherCheckedFiles(const XStrList &roots, const BatchSelection &selection,
                                 const ZKTFileFilter &filter, const FolderReader &reader);
