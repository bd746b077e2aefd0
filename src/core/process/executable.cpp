/*
 * Derives the application's own paths from that of the running program, and from these the folders
 * in which its helper files may lie.
 */
#include "core/process/executable.h"

#include "core/files/files.h"
#include "platform/process.h"

XStr GetExecutablePath()
{
    static const XStr path = [] {
        XStr own = PathFromOS(FindOwnProgram());
        // The shortened path is used only if a file exists there; otherwise the program counts as
        // its own starter.
        const XStr entry = own.Left(own.Length() - std::ssize(WindowProgramSuffix));
        return own.EndsWith(WindowProgramSuffix) && FileExists(entry) ? entry : own;
    }();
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
    // For a program in /opt/app/bin/ this is /opt/app/Resources.
    folders.Add(GetParentFolder(RemoveTrailingSlashes(own)) + L"Resources");
    // The path from bin/ in a build folder, or from libexec/vellumsong/ in an installation.
    folders.Add(own + (own.EndsWith(L"/libexec/vellumsong/") ? L"../../" : L"../") + L"share/vellumsong");
    return folders;
}
