#include "core/process/executable.h"

#include "core/files/paths.h"
#include "platform/process.h"

XStr GetExecutablePath()
{
    static const XStr path = PathFromOS(FindOwnProgram());
    return path;
}

XStr GetExecutableFolder()
{
    return GetParentFolder(GetExecutablePath());
}

XStrList GetResourceFolders()
{
    const XStr own = GetExecutableFolder();
    XStrList folders = {own.c_str()};
    folders.Add(GetParentFolder(RemoveTrailingSlashes(own)) + L"Resources");
    folders.Add(own + L"../share/vellumsong");
    return folders;
}
