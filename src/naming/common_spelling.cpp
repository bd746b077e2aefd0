/*
 * Respells a path from the top folder down, by recursion, with names that exist on the disk or
 * were returned before. Both maps are caches that live as long as the object, so each folder is
 * listed once.
 */
#include "naming/common_spelling.h"

#include "core/files/folders.h"
#include "core/files/paths.h"
#include "core/text/accents.h"
#include "core/text/letter_case.h"
#include "platform/volumes.h"

static XStr FoldSpelling(const XStr &name)
{
    return FoldCase(SeparateAccents(name));
}

XStr CommonSpelling::Find(const XStr &path)
{
    if (!path.StartsWith(L"/"))   // an encoder that writes no file has an empty path
        return path;
    const XStr parent = GetParentFolder(path);
    const auto [isOnWindowsDisk, isNewParent] = isOnWindowsDisk_.emplace(parent, false);
    if (isNewParent)
        isOnWindowsDisk->second = IsOnWindowsDisk(PathToOS(parent));
    if (!isOnWindowsDisk->second)
        return path;
    // The parent is respelled first, so that variants of its name share one entry in the map.
    const XStr folder = Find(RemoveTrailingSlashes(parent)) + L"/", name = GetFileName(path);
    const auto [names, isNewFolder] = namesByFolder_.try_emplace(folder);
    if (isNewFolder)
        for (XFindFile entry(L"*.*", folder); entry.FindNext();)
            names->second[FoldSpelling(GetFileName(entry))].insert(GetFileName(entry));
    // A new name is remembered, so that later variants follow it even before its file exists.
    std::set<XStr> &spellings = names->second[FoldSpelling(name)];
    if (spellings.empty())
        spellings.insert(name);
    return folder + (spellings.contains(name) ? name : *spellings.begin());
}
