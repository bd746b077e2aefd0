/*
 * Resolves only the folder of a path and appends the last name as it was given.
 */
#include "core/files/link_path.h"

#include "core/files/files.h"

XStr MakeAbsoluteLinkPath(const XStr &path)
{
    const XStr name = GetFileName(path);
    // These names stand for folders, so nothing has to be kept.
    if (name.IsEmpty() || name == L"." || name == L"..")
        return MakeAbsolutePath(path);
    const XStr folder = GetParentFolder(path);
    if (folder.StartsWith(L"/") && !folder.Contains(L"/../") && !folder.Contains(L"/./"))
        return path;
    return AppendPathComponent(MakeAbsolutePath(folder), name);
}
