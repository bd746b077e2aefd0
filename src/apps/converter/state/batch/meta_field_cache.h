#pragma once

#include "apps/converter/state/batch/file_filter.h"
#include "apps/converter/state/batch/folder_listing.h"

#include <mutex>

// The values that the filter's tag fields have in the audio files below folders. What was found is kept, for
// every folder that a scan passed through.
class ZKTMetaFieldCache
{
public:
    // Reads whole trees: not for the main thread. Ends with user_abort when its thread is aborted.
    FieldValues fieldsForFolders(const XStrList &folders);

private:
    FieldValues fieldsForFolder(const XStr &folder);

    const FolderReader reader_;
    std::mutex mutex_;   // guards what follows
    std::map<XStr, FieldValues> folderResults_;
};
