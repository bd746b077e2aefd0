#pragma once

#include "apps/converter/state/batch/file_filter.h"
#include "apps/converter/state/batch/folder_listing.h"

#include <mutex>

// Collects the values that audio files have in the tag fields of the filter. The results are kept for every
// folder that was read, including subfolders.
class ZKTMetaFieldCache
{
public:
    // Reads the folders with all subfolders, so don't call this on the main thread. Throws user_abort if the
    // thread is aborted.
    FieldValues fieldsForFolders(const XStrList &folders);

private:
    FieldValues fieldsForFolder(const XStr &folder);

    const FolderReader reader_;
    std::mutex mutex_;   // protects folderResults_
    std::map<XStr, FieldValues> folderResults_;
};
