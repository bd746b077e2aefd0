/*
 * Turns a failed creation into a text for the user. The errno text is the default; it is replaced
 * only if the first missing name on the path holds a character that Windows file systems refuse.
 */
#include "core/files/creation_error.h"

#include "core/files/files.h"

#include <cerrno>

wchar_t FindCharacterRefusedByWindows(std::wstring_view name)
{
    if (name.ends_with(L'.') || name.ends_with(L' '))
        return name.back();
    const size_t found = name.find_first_of(L"\"*<>|:?\\");
    return found == name.npos ? L'\0' : name[found];
}

XStr GetCreationErrorText(const XStr &path)
{
    const XStr reason = GetLastErrorText();
    if (errno != ENOENT && errno != EINVAL)
        return reason;
    XStr name;   // folders are created from the top, so the first missing name
    // With only "/m/" present, "/m/a?/b/c" goes up through "c" and "b" and ends with "a?". If the
    // path exists, the name stays empty and the errno text is returned.
    for (XStr missing = RemoveTrailingSlashes(path); !missing.IsEmpty() && !FileExists(missing);
         missing = RemoveTrailingSlashes(GetParentFolder(missing)))
        name = GetFileName(missing);
    const wchar_t refused = FindCharacterRefusedByWindows(name);
    if (refused == L'.' || refused == L' ')
        return L"this disk allows no name that ends with a dot or a blank, such as '" + name + L"'.";
    return refused ? L"this disk allows no '" + XStr(std::wstring(1, refused)) +
                         L"' in names. \"Restricted Characters\" in the settings can replace it."
                   : reason;
}

XStr FormatUnmountedError(const XStr &path)
{
    return XStr(UnmountedMessage) + GetParentFolder(path) + L"': its disk or share is no longer connected.";
}
