#include "core/files/sync.h"

#include "core/files/file.h"
#include "core/files/paths.h"

#include <cerrno>

static bool Sync(const XStr &path)
{
    XFile file;
    return file.Open(path, XFile::Access::Read, XFile::Disposition::OpenExisting, XFile::Locking::None) &&
           file.Sync();
}

// Not every file system can sync a folder.
bool SyncWithFolder(const XStr &path)
{
    return Sync(path) && (Sync(GetParentFolder(path)) || errno == EINVAL);
}
