#include "apps/converter/state/batch/renamed_folders.h"

#include "core/files/files.h"
#include "core/files/paths.h"
#include "core/threads/abort.h"

#include <algorithm>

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

namespace
{

// The folders in the same place.
class Siblings
{
public:
    explicit Siblings(const XStrList &folders) : folders_(folders.begin(), folders.end()) {}

    bool contains(const XStr &folder) const { return folders_.contains(folder); }
    // Reads the identities of all when it is first needed. Returns an empty path if there is no such folder.
    XStr find(const XStr &identity)
    {
        if (byIdentity_.empty())
            for (const XStr &folder : folders_)
                if (const std::optional<XStr> current = identityOf(folder))
                    byIdentity_.emplace(*current, folder);
        const auto found = byIdentity_.find(identity);
        return found == byIdentity_.end() ? XStr() : found->second;
    }

private:
    std::set<XStr> folders_;
    std::map<XStr, XStr> byIdentity_;
};

}   // namespace

bool RenamedFolders::areKnownTo(const FolderIdentities &others) const
{
    return std::ranges::all_of(paths, [&](const auto &move) {
        const auto other = others.find(move.second);
        return move.second.empty() || (other != others.end() && other->second == identities.at(move.second));
    });
}

RenamedFolders findRenamedFolders(const XStrList &folders, const FolderIdentities &known,
                                  const FolderReader &reader, const std::set<XStr> &parents)
{
    RenamedFolders found = {.paths = {}, .before = known, .identities = {}};
    const std::set<std::wstring_view> followed(folders.begin(), folders.end());
    std::map<std::wstring_view, std::wstring_view> knownPaths;   // by identity
    for (const auto &[path, identity] : known)
        knownPaths.emplace(identity, path);
    std::map<std::wstring, Siblings> listed;   // by parent folder
    const auto siblingsOf = [&](const XStr &folder) -> Siblings & {
        const std::wstring parent(parentOf(folder));
        const auto entry = listed.find(parent);
        return entry != listed.end() ? entry->second
                                     : listed.emplace(parent, reader.list(parent).folders).first->second;
    };
    // A folder that was followed under this name already has checks of its own.
    const auto isNewName = [&](const XStr &path, const XStr &identity) {
        const auto before = known.find(path);
        return !followed.contains(path) || (before != known.end() && before->second != identity);
    };
    XStrList replaced;
    for (const XStr &folder : folders) {
        KL::checkAbort();
        XStr path = movedPath(folder, found.paths);
        const auto identity = known.find(folder);
        std::optional<XStr> current = identityOf(path);
        // Compares the names, too, since the old path also leads to a folder that differs from it only in
        // case.
        if (identity != known.end() && (current != identity->second || !siblingsOf(path).contains(path)))
            if (const XStr other = siblingsOf(path).find(identity->second);
                !other.IsEmpty() && other != path && isNewName(other, identity->second)) {
                path = other;
                found.paths[folder.Text()] = path.Text();
                current = identity->second;
            }
        if (!found.paths.contains(folder) && identity != known.end() && current &&
            current != identity->second)
            if (const auto other = knownPaths.find(*current); other != knownPaths.end()) {
                found.paths.emplace(other->second, path.Text());
                replaced.Add(folder);
            }
        if (current)
            found.identities[path] = *current;
        else if (identity != known.end())   // its disk may be missing
            found.identities.emplace(path, identity->second);
    }
    for (const XStr &folder : replaced)
        found.paths[folder.Text()].clear();
    for (const XStr &parent : parents) {
        const XStr path = movedPath(parent, found.paths);
        if (!HasLastingInode(path))
            continue;
        for (const XStr &folder : reader.list(path).folders) {
            KL::checkAbort();
            if (found.identities.contains(folder))
                continue;
            if (const std::optional<XStr> identity = identityOf(folder))
                found.identities.emplace(folder, *identity);
        }
    }
    return found;
}
