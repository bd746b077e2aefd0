/*
 * Looks up the running program's path on the first call, keeps it for later calls, and derives the
 * folder from it.
 */
#include "core/executable.h"

#include "core/paths.h"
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
