#include "core/files/creation_error.h"

#include "core/files/files.h"

#include <cerrno>

XStr GetCreationErrorText(const XStr &path)
{
    constexpr std::wstring_view refusedByFAT = L"\"*<>|:?";
    const XStr reason = GetLastErrorText();
    if (errno != ENOENT && errno != EINVAL)
        return reason;
    for (XStr missing = RemoveTrailingSlashes(path); !missing.IsEmpty() && !FileExists(missing);
         missing = RemoveTrailingSlashes(GetParentFolder(missing))) {
        const std::wstring name = GetFileName(missing).Text();
        if (const size_t found = name.find_first_of(refusedByFAT); found != name.npos)
            return L"this disk allows no '" + name.substr(found, 1) +
                   L"' in names. \"Restricted Characters\" in the settings can replace it.";
    }
    return reason;
}

XStr FormatUnmountedError(const XStr &path)
{
    return L"Could not access destination folder '" + GetParentFolder(path) +
           L"': its disk or share is no longer connected.";
}
