#include "core/files/companions.h"

#include "core/files/files.h"
#include "core/files/folders.h"
#include "core/files/placement_steps.h"

#include <algorithm>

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
    const XStrList companions = FindCompanions(file);
    bool areAllPlaced = true;
    const XStr placed = TryNumberedPaths(target, [&](const XStr &path) {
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
            return Fail(EEXIST);
        if (!PlaceFile(file, path, replaceable))
            return false;
        areAllPlaced = std::ranges::all_of(companions, place);
        return true;
    });
    return areAllPlaced ? placed : XStr();
}
