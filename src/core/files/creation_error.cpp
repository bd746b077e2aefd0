#include "core/files/creation_error.h"

#include "core/files/files.h"

#include <cerrno>

XStr GetCreationErrorText(const XStr &path)
{
    constexpr std::wstring_view refusedByFAT = L"\"*<>|:?";
    const XStr reason = GetLastErrorText();
    if (errno != ENOENT && errno != EINVAL)
        return reason;
    std::wstring refused;   // folders are created from the top, so the first missing name
    for (XStr missing = RemoveTrailingSlashes(path); !missing.IsEmpty() && !FileExists(missing);
         missing = RemoveTrailingSlashes(GetParentFolder(missing)))
        refused = GetFileName(missing).Text();
    if (refused.ends_with(L'.') || refused.ends_with(L' '))
        return L"this disk allows no name that ends with a dot or a blank, such as '" + refused + L"'.";
    const size_t found = refused.find_first_of(refusedByFAT);
    return found == refused.npos
               ? reason
               : L"this disk allows no '" + refused.substr(found, 1) +
                     L"' in names. \"Restricted Characters\" in the settings can replace it.";
}

XStr FormatUnmountedError(const XStr &path)
{
    return L"Could not access destination folder '" + GetParentFolder(path) +
           L"': its disk or share is no longer connected.";
}
