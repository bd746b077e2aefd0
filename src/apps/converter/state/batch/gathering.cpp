#include "apps/converter/state/batch/gathering.h"

#include "core/files/files.h"
#include "core/threads/abort.h"

#include <algorithm>
#include <filesystem>
#include <map>

namespace
{

struct Walk {
    const BatchSelection &selection;
    const ZKTFileFilter &filter;
    const FolderReader &reader;
    // Folders with a choice of their own, by their paths without symbolic links: whether they stay out.
    std::map<XStr, bool> exclusions = {};
    std::set<XStr> visited = {};
    GatheredFiles result = {};

    void findExclusions()
    {
        for (const XStr &folder : selection.excludedFolders())
            exclusions[MakeAbsolutePath(folder)] = true;
        if (!exclusions.empty())
            for (const XStr folder : selection.checkedFolders())
                exclusions[MakeAbsolutePath(folder)] = false;
    }
    bool isExcluded(std::wstring_view target) const
    {
        auto found = exclusions.end();
        for (; found == exclusions.end() && !target.empty(); target = parentOf(target))
            found = exclusions.find(target);
        return found != exclusions.end() && found->second;
    }
    // Returns where a subfolder really is if a symbolic link has led to it, or an empty path.
    XStr findTarget(const XStr &subfolder, const XStr &targetOfParent) const
    {
        std::error_code error;
        if (!exclusions.empty() && std::filesystem::is_symlink(PathToOS(subfolder), error))
            return MakeAbsolutePath(subfolder);
        return targetOfParent.IsEmpty() ? XStr()
                                        : EnsureTrailingSlash(targetOfParent) + GetFileName(subfolder);
    }
    // What the user has excluded doesn't come back through a link in a checked folder.
    void collect(const XStr &folder, const XStr &target = {})
    {
        const FolderState state = selection.folderState(folder);
        if (state == FolderState::Unchecked || (selection.checksNewFolders(folder) && isExcluded(target)) ||
            !visited.insert(folder).second)
            return;
        KL::checkAbort();
        FolderListing listing = reader.list(folder);
        if (listing.error && listing.error != ENOENT)
            result.unreadable.Add(folder);
        const bool checksAll = state == FolderState::Recursive || state == FolderState::NonRecursive;
        if (checksAll && listing.audioFiles.IsEmpty())
            result.playlists += listing.playlists;
        const bool filters = filter.active();
        for (XStr &file : listing.audioFiles) {
            if (filters)
                KL::checkAbort();
            if (!checksAll && !selection.isFileChecked(file))
                continue;
            if (!filters || filter.passes(file))
                result.files.Add(std::move(file));
            else
                result.hasFilteredFiles = true;
        }
        for (XStr &file : listing.hiddenFiles)
            if (checksAll && (!filters || filter.passes(file)))
                result.hidden.Add(std::move(file));
        for (const XStr &subfolder : listing.folders)
            collect(subfolder, findTarget(subfolder, target));
    }
};

// An empty folder may be the mount point of a disk that is not connected.
bool hasContent(std::wstring_view folder)
{
    std::error_code error;
    return !std::filesystem::is_empty(PathToOS(folder), error) && !error;
}

}   // namespace

GatheredFiles gatherCheckedFiles(const XStrList &roots, const BatchSelection &selection,
                                 const ZKTFileFilter &filter, const FolderReader &reader)
{
    Walk walk{selection, filter, reader};
    walk.findExclusions();
    for (const XStr &root : roots)
        walk.collect(root);
    // The walk finds paths in the folders above them, and so can't notice that one is gone. If access is
    // denied, it has reported the folder.
    for (const XStr path : selection.checkedFolders()) {
        KL::checkAbort();
        if (selection.checksNewFolders(parentOf(path)))
            continue;   // if it was renamed, it is included under its new name
        const auto isAbove = [&](const XStr &missing) { return isAtOrBelow(path, missing); };
        if (std::ranges::none_of(walk.result.missing, isAbove) && !FileExists(path) && errno != EACCES &&
            !walk.result.unreadable.Find(path))
            walk.result.missing.Add(path);
    }
    for (const XStr &file : selection.checkedFiles()) {
        KL::checkAbort();
        if (!FileExists(file) && errno == ENOENT && hasContent(parentOf(file)))
            walk.result.missingFiles.Add(file);
    }
    return std::move(walk.result);
}
