/*
 * Reads a folder's entries and sorts them into subfolders, audio files, hidden audio files and a
 * count of playlists. Both public queries share one loop over the directory, which settles the
 * type of each entry and passes it to a visitor that can stop the loop. Links to folders are
 * checked against the identities of the folders above, because a path alone does not show that a
 * link leads back. The names are sorted only after the whole directory has been read without an
 * error.
 */
#include "apps/converter/state/batch/folder_listing.h"

#include "apps/converter/state/batch/selection.h"
#include "core/files/files.h"
#include "core/files/packages.h"
#include "tags/playlists/playlist.h"
#include "ui/models/text.h"

#include <algorithm>
#include <filesystem>
#include <set>

#include <dirent.h>
#include <fcntl.h>
#include <sys/stat.h>

namespace
{

// Identifies the folder and all its parents, both along the given path and along the path without symbolic
// links.
std::set<FileIdentity> ancestorsOf(const XStr &folder)
{
    std::error_code error;
    std::set<FileIdentity> ancestors;
    for (const XStr &path :
         {folder, PathFromOS(std::filesystem::canonical(PathToOS(folder), error).native())})
        for (std::wstring_view above = path; !above.empty(); above = parentOf(above))
            if (const std::optional<FileIdentity> identity = GetFileIdentity(above))
                ancestors.insert(*identity);
    return ancestors;
}

// Each name is converted once for sorting. The pointers refer to the elements of names, which must
// not change until the paths are built. In /Music, "Track 10" and "Track 2" become /Music/Track 2
// and /Music/Track 10.
XStrList sortedPaths(const XStr &folder, std::vector<XStr> names)
{
    std::vector<std::pair<QString, const XStr *>> order;
    order.reserve(names.size());
    for (const XStr &name : names)
        order.emplace_back(toQ(name), &name);
    std::ranges::sort(order,
                      [](const auto &a, const auto &b) { return compareNaturally(a.first, b.first) < 0; });
    const XStr prefix = EnsureTrailingSlash(folder);
    XStrList paths;
    for (const auto &entry : order)
        paths.Add(prefix.Text() + entry.second->Text());
    return paths;
}

}   // namespace

FolderReader::FolderReader(const BatchConverterOptions &options)
    : showHidden_(options.showHidden), showPackages_(options.showPackageFolders)
{
}

bool FolderReader::showsFolder(std::wstring_view name) const
{
    return (showHidden_ || !name.starts_with(L'.')) && (showPackages_ || !IsPackage(name));
}

// Calls the visitor for each regular file, even if it is hidden, and each folder that is shown, until it
// returns false. To save time, a file's status is read only if the directory entry does not contain the type,
// or is a link.
template <class Visit>
int FolderReader::forEachEntry(const XStr &folder, Visit visit) const
{
    const std::unique_ptr<DIR, int (*)(DIR *)> entries(opendir(PathToOS(folder).c_str()), closedir);
    if (!entries)
        return errno;
    std::optional<std::set<FileIdentity>> ancestors;
    for (;;) {
        // readdir() returns null both at the end and on failure, and only errno tells them apart.
        // It must be cleared before each call, since the work on the previous entry may have set
        // it.
        errno = 0;
        const dirent *const entry = readdir(entries.get());
        if (!entry)
            return errno;
        const std::string_view bytes = entry->d_name;
        if (bytes == "." || bytes == "..")
            continue;
        int type = entry->d_type;
        if (struct stat status; type == DT_LNK || type == DT_UNKNOWN) {
            // Follows the link, so that type becomes that of the target. A link whose target is
            // missing fails here and is skipped.
            if (fstatat(dirfd(entries.get()), entry->d_name, &status, 0) != 0)
                continue;
            type = IFTODT(status.st_mode);
            // Computed at most once per folder, and only when a linked folder, or one of unknown
            // type, turns up. Most folders need no such search.
            if (type == DT_DIR && !ancestors)
                ancestors = ancestorsOf(folder);
            if (type == DT_DIR && ancestors->contains({status.st_dev, status.st_ino}))
                continue;
        }
        XStr name = PathFromOS(bytes);
        if ((type == DT_REG || (type == DT_DIR && showsFolder(name))) &&
            !visit(std::move(name), type == DT_DIR))
            return 0;
    }
}

FolderListing FolderReader::list(const XStr &folder) const
{
    std::vector<XStr> folders, files, hidden;
    size_t playlists = 0;
    const int error = forEachEntry(folder, [&](XStr name, bool isFolder) {
        const bool isHidden = !showHidden_ && name.StartsWith(L".");
        // Folders that must stay hidden have already been left out by forEachEntry().
        if (isFolder)
            folders.push_back(std::move(name));
        else if (formats_.isMediaFile(name) && !(isHidden && name.StartsWith(L"._")))   // Macs write these
            (isHidden ? hidden : files).push_back(std::move(name));
        else
            playlists += !isHidden && IsPlaylist(name);
        return true;
    });
    // An error in the middle of the directory discards what was found so far, so that a partial
    // list is not taken for the whole.
    if (error)
        return {error, {}, {}};
    return {0, sortedPaths(folder, std::move(folders)), sortedPaths(folder, std::move(files)), playlists,
            sortedPaths(folder, std::move(hidden))};
}

bool FolderReader::hasSubfolders(const XStr &folder) const
{
    bool found = false;
    // An unreadable folder shows no subfolders.
    (void)forEachEntry(folder, [&](const XStr &, bool isFolder) { return !(found = isFolder); });
    return found;
}
