#pragma once

#include "apps/converter/state/batch/file_filter.h"
#include "apps/converter/state/batch/folder_listing.h"

#include <atomic>
#include <mutex>

// Collects the values that audio files have in the tag fields of the filter. What was read of a folder is
// kept.
class ZKTMetaFieldCache
{
public:
    // Reads the folders with all subfolders except hidden ones and packages, so don't call this on the main
    // thread. Throws user_abort if the thread is aborted.
    FieldValues fieldsForFolders(const XStrList &folders);
    int countReadFiles() const { return readFiles_; }   // since the cache exists
    void clear();                                       // the folders are then read again

private:
    struct Folder {
        XStrList subfolders;
        FieldValues fields;   // of the files directly in the folder
    };
    Folder readFolder(const XStr &path);

    const FolderReader reader_;
    std::mutex mutex_;   // protects folders_
    std::map<XStr, Folder> folders_;
    std::atomic<int> readFiles_ = 0;
};
