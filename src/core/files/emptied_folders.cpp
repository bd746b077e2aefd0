/*
 * Decides which folders may disappear when files are moved away or could not be written. One pair
 * of functions climbs from an emptied folder to its parents until one is standard or still in use.
 * The other pair needs two calls: the missing folders are collected before they are created, and
 * those left empty are removed afterwards.
 */
#include "core/files/emptied_folders.h"

#include "core/files/file_numbers.h"
#include "core/files/files.h"
#include "core/files/folders.h"
#include "platform/folders.h"
#include "platform/volumes.h"

#include <algorithm>

bool IsStandardFolder(const XStr &folder)
{
    const auto isSame = [&folder](const std::string &known) {
        return !known.empty() && IsSameFile(folder, PathFromOS(known));
    };
    for (const UserFolder known :
         {UserFolder::Documents, UserFolder::Music, UserFolder::Movies, UserFolder::Pictures,
          UserFolder::Downloads, UserFolder::Desktop, UserFolder::Public})
        if (isSame(FindUserFolder(known)))
            return true;
    for (XStr known : {L"~", L"~/Music", L"~/Pictures", L"~/Movies", L"~/Videos", L"~/Desktop", L"/var",
                       L"/etc", L"/tmp", L"/var/tmp"}) {
        ExpandTildePath(known);
        if (IsSameFile(folder, known))
            return true;
    }
    return isSame(HomeFolder()) || IsMountParent(PathToOS(GetParentFolder(folder)));
}

// The settings files of a file manager don't count.
static bool RemoveIfEmpty(const XStr &folder)
{
    std::vector<XStr> leftovers;
    for (XFindFile entry(L"*.*", folder); entry.FindNext();) {
        // Any other entry ends the check before something is deleted, so a folder that stays keeps
        // its settings files too.
        if (!GetFileName(entry).Equals(L".ds_store", true))
            return false;
        leftovers.push_back(entry);
    }
    return std::ranges::all_of(leftovers, DeleteFile) && RemoveFolder(folder);
}

void RemoveEmptiedFolders(XStr folder)
{
    // From "~/Music/A/B/", this removes B and then A if both are empty, and stops at "~/Music".
    for (folder = RemoveTrailingSlashes(folder); !IsStandardFolder(folder) && RemoveIfEmpty(folder);)
        folder = RemoveTrailingSlashes(GetParentFolder(folder));
}

std::set<XStr> FindMissingFolders(const XStrList &files)
{
    std::set<XStr> missing, checked;
    for (const XStr &file : files) {
        if (file.IsEmpty())
            continue;
        // A folder that was checked for an earlier file ends the climb, since its parents were
        // checked then as well.
        for (XStr folder = GetParentFolder(file); checked.insert(folder).second && !FileExists(folder);
             folder = GetParentFolder(RemoveTrailingSlashes(folder)))
            missing.insert(folder);
    }
    return missing;
}

void RemoveUnusedFolders(const std::set<XStr> &newFolders)
{
    // A folder's path is the beginning of its subfolders' paths and sorts before them, hence the
    // reverse order.
    for (auto folder = newFolders.rbegin(); folder != newFolders.rend(); ++folder)   // subfolders come first
        (void)RemoveFolder(*folder);   // fails if it contains anything
}
