#pragma once

#include "core/text/text.h"

#include <map>

// Syncs the folder that holds a file. Otherwise a power failure may undo the creation or renaming of the
// file.
bool SyncFolderOf(std::wstring_view path);
// Syncs a file and its name in the folder. errno has the reason of a failure.
[[nodiscard]] bool SyncWithFolder(const XStr &path);

// Syncs many files after all of them were written. Each sync takes milliseconds, however small the file is.
// For more than 100 files, each volume is therefore synced once instead.
class FileSyncer
{
public:
    explicit FileSyncer(size_t fileCount) : syncsVolumes_(fileCount > 100) {}

    [[nodiscard]] bool Sync(const XStr &path);

private:
    const bool syncsVolumes_;
    std::map<uint64_t, bool> isVolumeSynced_;   // by device number
};
