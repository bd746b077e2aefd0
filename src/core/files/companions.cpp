#include "core/files/companions.h"

#include "core/files/files.h"
#include "core/files/folders.h"

#include <algorithm>
#include <cerrno>

XStrList FindCompanions(const XStr &file)
{
    XStrList companions;
    for (XFindFile other(L"*.*", GetParentFolder(file)); other.FindNext();)
        if (other != file && GetFileTitle(other) == GetFileTitle(file))
            companions.Add(other);
    return companions;
}

XStr PlaceWithCompanions(const XStr &file, const XStr &target, const ReplaceableFiles &replaceable)
{
    constexpr int maxNumber = 10000;
    const XStrList companions = FindCompanions(file);
    for (int number = 1; number <= maxNumber; ++number) {
        const XStr path = MakeNumberedPath(target, number);
        const auto targetOf = [&](const XStr &companion) {
            return RemoveFileExtension(path) + GetFileExtension(companion);
        };
        const auto isTaken = [&](const XStr &companion) {
            return FileExists(targetOf(companion)) && !replaceable.Contains(targetOf(companion));
        };
        const auto place = [&](const XStr &companion) {
            return PlaceFile(companion, targetOf(companion), replaceable);
        };
        if (std::ranges::any_of(companions, isTaken))
            continue;
        if (PlaceFile(file, path, replaceable))
            return std::ranges::all_of(companions, place) ? path : XStr();
        if (errno != EEXIST)
            break;
    }
    return {};
}
