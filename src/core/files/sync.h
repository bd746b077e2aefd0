#pragma once

#include "core/text/text.h"

#include <map>

// Puts a new name on the disk. Without it a power cut may bring back the folder's old state.
bool SyncFolderOf(std::wstring_view path);
// Puts a file on its disk, and its name too. On failure errno says why.
[[nodiscard]] bool SyncWithFolder(const XStr &path);

// Does the same for a number of files that are all written already. Waiting for a disk takes milliseconds
// however little there is to write, so where they are many, each of their volumes is synced once.
class FileSyncer
{
public:
    explicit FileSyncer(size_t fileCount) : syncsVolumes_(fileCount > 100) {}

    [[nodiscard]] bool Sync(const XStr &path);

private:
    const bool syncsVolumes_;
    std::map<uint64_t, bool> isVolumeSynced_;   // by device
};
