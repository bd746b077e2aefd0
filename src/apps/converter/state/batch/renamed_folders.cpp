#include "apps/converter/state/batch/renamed_folders.h"

#include "apps/converter/state/batch/selection.h"
#include "core/files/files.h"
#include "core/files/paths.h"
#include "core/threads/abort.h"

#include <fcntl.h>
#include <sys/stat.h>

// The number of a deleted folder is soon used again, so the time of its creation must match, too. Where the
// file system doesn't know it, a new folder still differs in the time of its last change. Mount points have
// no identity: another disk may have the same one. Nor have folders on memory cards, which get other numbers
// whenever the card is inserted.
static std::optional<XStr> identityOf(const XStr &folder)
{
    struct statx status = {};
    if (statx(AT_FDCWD, PathToOS(folder).c_str(), AT_SYMLINK_NOFOLLOW, STATX_BASIC_STATS | STATX_BTIME,
              &status) != 0 ||
        status.stx_attributes & STATX_ATTR_MOUNT_ROOT || !HasLastingInode(folder))
        return std::nullopt;
    const statx_timestamp &time = status.stx_mask & STATX_BTIME ? status.stx_btime : status.stx_mtime;
    return XStr(std::to_wstring(status.stx_ino) + L' ' + std::to_wstring(time.tv_sec) + L' ' +
                std::to_wstring(time.tv_nsec));
}

void RenamedFolders::replaceIn(BatchSelection &selection) const
{
    for (const auto &[from, to] : paths)
        selection.moveFolder(from, to);
}

RenamedFolders findRenamedFolders(const XStrList &folders, const FolderIdentities &known,
                                  const FolderReader &reader)
{
    RenamedFolders found;
    const std::set<std::wstring_view> followed(folders.begin(), folders.end());
    std::map<std::wstring, XStrList> listed;   // by parent folder
    const auto siblingsOf = [&](const XStr &folder) -> const XStrList & {
        const auto [entry, isNew] = listed.try_emplace(std::wstring(parentOf(folder)));
        if (isNew)
            entry->second = reader.list(entry->first).folders;
        return entry->second;
    };
    for (const XStr &folder : folders) {
        KL::checkAbort();
        XStr path = folder;
        for (const auto &[from, to] : found.paths)
            if (isAtOrBelow(path, from))
                path = to + path.Text().substr(from.Text().size());
        const auto identity = known.find(folder);
        // Compares the names, since the old path also leads to a folder that differs from it only in case.
        if (identity != known.end() && !siblingsOf(path).Find(path))
            for (const XStr &other : siblingsOf(path))
                if (!followed.contains(other) && identityOf(other) == identity->second) {
                    found.paths.emplace_back(std::exchange(path, other), other);
                    break;
                }
        if (const std::optional<XStr> current = identityOf(path))
            found.identities[path] = *current;
        else if (identity != known.end())   // its disk may be missing
            found.identities[path] = identity->second;
    }
    return found;
}
