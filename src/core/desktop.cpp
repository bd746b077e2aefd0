/*
 * Wraps the platform's trash, document opener, file types and system version for the rest of the
 * program.
 */
#include "core/desktop.h"

#include "core/files/files.h"
#include "core/process/child_process.h"
#include "core/process/helper_program.h"
#include "platform/documents.h"
#include "platform/system.h"
#include "platform/trash.h"

#include <algorithm>
#include <filesystem>

bool MoveFilesToTrash(const XStrList &paths)
{
    bool allRemoved = true;
    for (const XStr &path : paths) {
        const std::string item =
            PathToOS(RemoveTrailingSlashes(path));   // removes a link, not the file that it points to
        std::error_code error;
        // Only a missing trash leads to deletion. After another failure the file stays, and the
        // check below reports it.
        if (MoveToTrash(item) == TrashResult::NoTrash)
            std::filesystem::remove_all(item, error);
        // This looks at the link itself, so a link with a missing target still counts as present.
        // A path that never existed counts as removed.
        allRemoved &=
            std::filesystem::symlink_status(item, error).type() == std::filesystem::file_type::not_found;
    }
    return allRemoved;
}

bool OpenURL(std::wstring_view document)
{
    const bool isAddress = document.find(L"://") != document.npos;
    XStrList arguments;
    arguments.Add(FindHelperProgram(PathFromOS(DocumentOpener)));
    arguments.Add(isAddress ? XStr(document) : MakeAbsolutePath(document));
    XWorkerProcess opener;
    if (!opener.Start(arguments, 0))
        return false;
    // If the opener ends in time, its exit code decides. If it is still running, that is taken as
    // success.
    if (opener.Wait(5000))
        return opener.ExitCode() == 0;
    opener.Detach();   // on some desktops this program runs until the document is closed
    return true;
}

XStr GetFileTypeDescription(std::wstring_view path)
{
    return XStr::FromUTF8(DescribeFileType(PathToOS(path)));
}

uint32_t GetOSVersionNumber()
{
    const SystemVersion version = GetSystemVersion();
    // The limit keeps a large minor version from changing the major one: 10.120 gives 1099, not
    // 1120.
    return static_cast<uint32_t>(version.Major * 100 + std::min(version.Minor, 99));
}

XStr GetOSDescription()
{
    return XStr::FromUTF8(GetSystemVersion().Description);
}
