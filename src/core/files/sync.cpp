/*
 * Flushes files and the folders that hold them to disk. For a large batch, the first file on a
 * volume triggers one sync of the whole volume, and later calls reuse that result.
 */
#include "core/files/sync.h"

#include "core/files/file.h"
#include "core/files/paths.h"
#include "platform/volumes.h"

#include <cerrno>
#include <filesystem>

#include <sys/stat.h>

static bool Sync(const XStr &path)
{
    XFile file;
    return file.Open(path, XFile::Access::Read, XFile::Disposition::OpenExisting, XFile::Locking::None) &&
           file.Sync();
}

bool SyncFolderOf(std::wstring_view path)
{
    const std::filesystem::path folder = std::filesystem::path(PathToOS(path)).parent_path();
    // A bare name such as "a.txt" has no parent part, so "." is synced.
    return Sync(folder.empty() ? XStr(L".") : PathFromOS(folder.native()));
}

bool SyncWithFolder(const XStr &path)
{
    return Sync(path) && SyncFolderOf(path);
}

// If syncing the volume failed, each file is synced on its own, so that only the affected ones fail.
bool FileSyncer::Sync(const XStr &path)
{
    const std::string file = PathToOS(path);
    struct stat status;
    if (!syncsVolumes_ || stat(file.c_str(), &status) != 0)
        return SyncWithFolder(path);
    // All files must be written before the first call, as a volume is synced only then.
    const auto [volume, isNew] = isVolumeSynced_.emplace(status.st_dev, false);
    if (isNew)
        volume->second = SyncVolume(file);
    return volume->second || SyncWithFolder(path);
}
