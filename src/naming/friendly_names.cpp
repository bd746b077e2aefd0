#include "naming/friendly_names.h"

#include "core/files/paths.h"
#include "platform/volumes.h"

#include <cstdlib>

XStr friendlyNameExt(std::wstring_view path)
{
    XStr name = EnsureTrailingSlash(path);
    AbbreviateHomePath(name);
    for (const wchar_t *folder :
         {L"Music/", L"Documents/", L"Downloads/", L"Desktop/", L"Movies/", L"Public/", L"Pictures/"})
        if (name.ReplacePrefix(XStr(L"~/") + folder, folder))
            break;
    return name == L"/" ? name : RemoveTrailingSlashes(name);
}

XStr friendlyFolderName(std::wstring_view path)
{
    const XStr name = friendlyNameExt(path);
    if (name == L"~") {
        const char *const user = getenv("USER");
        return user ? PathFromOS(user) : name;
    }
    const XStr volume = PathFromOS(FindRemovableVolume(PathToOS(path)));
    if (volume.IsEmpty())
        return name;
    const XStr inside = RemoveTrailingSlashes(path).Mid(volume.Length() + 2);
    return inside.IsEmpty() ? L"Volume: " + GetFileName(volume) : inside + L" on " + GetFileName(volume);
}
