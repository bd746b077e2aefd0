#include "tags/playlists/outdated_playlists.h"

#include "core/application.h"
#include "core/files/file.h"
#include "core/files/files.h"
#include "core/files/folders.h"
#include "core/files/placement.h"
#include "core/text/text_tools.h"
#include "platform/volumes.h"
#include "tags/playlists/cue_sheet.h"
#include "tags/playlists/playlist.h"

#include <algorithm>
#include <filesystem>
#include <functional>
#include <set>

namespace fs = std::filesystem;

namespace
{

bool IsCueSheet(const XStr &path)
{
    return GetFileExtension(path).Equals(L".cue", true);
}

// The same for all paths to a file that may no longer exist.
XStr PlainPath(const XStr &path)
{
    std::error_code error;
    const fs::path plain = fs::weakly_canonical(PathToOS(path), error);
    return error ? path : PathFromOS(plain.native());
}

XStrList ReadEntries(const XStr &path)
{
    return IsCueSheet(path) ? ReadCueSheet(path).Files : ReadPlaylistFile(path);
}

class PlaylistSearch
{
public:
    explicit PlaylistSearch(const XStrList &oldPaths)
    {
        for (const XStr &path : oldPaths) {
            oldPaths_.insert(PlainPath(path));
            oldTitles_.insert(RemoveFileExtension(PlainPath(path)));
        }
    }

    // Returns the subfolders, without links.
    std::vector<XStr> SearchFolder(const XStr &folder)
    {
        std::vector<XStr> subfolders;
        std::error_code error;
        for (fs::directory_iterator entry(PathToOS(folder), error), end; !error && entry != end;
             entry.increment(error)) {
            const XStr path = PathFromOS(entry->path().native());
            std::error_code ignored;   // an entry of unknown type is no folder
            if (!entry->is_symlink(ignored) && entry->is_directory(ignored))
                subfolders.push_back(path);
            else if (IsPlaylist(path) || IsCueSheet(path))
                SearchPlaylist(path);
        }
        return subfolders;
    }

    // Upper folders come first.
    void SearchTree(const XStr &folder, size_t maxFolders = SIZE_MAX)
    {
        std::vector<XStr> folders = {folder};
        for (size_t i = 0; i < std::min(folders.size(), maxFolders); ++i)
            std::ranges::copy(SearchFolder(folders[i]), std::back_inserter(folders));
    }

    // For folders such as "Playlists" beside "Music". They have few subfolders, but others in the user's home
    // so many that searching them all would take minutes. Disks that are mounted there are left out.
    void SearchSubfolders(const XStr &folder)
    {
        constexpr size_t maxFolders = 2000;
        const std::vector<std::string> volumes = ListMountedVolumes();
        std::vector<XStr> subfolders = SearchFolder(folder);
        std::erase_if(subfolders, [&](const XStr &subfolder) {
            return IsHiddenFile(subfolder) || std::ranges::binary_search(volumes, PathToOS(subfolder));
        });
        for (const XStr &subfolder : subfolders)
            SearchTree(subfolder, std::max<size_t>(maxFolders / subfolders.size(), 1));
    }

    std::vector<OutdatedPlaylist> TakeFound() { return std::move(found_); }

private:
    void SearchPlaylist(const XStr &path)
    {
        if (!searched_.insert(PlainPath(path)).second)
            return;
        const XStrList files = ReadEntries(path);
        const auto count =
            std::ranges::count_if(files, [&](const XStr &file) { return IsMissing(file, IsCueSheet(path)); });
        if (count)
            found_.push_back({path, static_cast<size_t>(count)});
    }

    // CUE sheets often name the Wave file that an image was encoded from.
    bool IsMissing(const XStr &file, bool isFromCueSheet) const
    {
        const XStr path = PlainPath(file);
        return oldPaths_.contains(path) ||
               (isFromCueSheet && oldTitles_.contains(RemoveFileExtension(path)) && !FileExists(path));
    }

    std::set<XStr> oldPaths_, oldTitles_;   // the latter without extensions
    std::set<XStr> searched_;
    std::vector<OutdatedPlaylist> found_;
};

// Returns the part of a playlist's line that names a file, or nothing.
std::string_view FindEntry(std::string_view line, bool isPLS)
{
    for (const std::string_view ignored : {"\xEF\xBB\xBF", " "})
        while (line.starts_with(ignored))
            line.remove_prefix(ignored.size());
    line = line.substr(0, line.find_last_not_of(' ') + 1);
    if (!isPLS)
        return line.starts_with('#') ? std::string_view() : line;
    const bool isFile = XStr::FromAnsi(line.substr(0, 4)).Equals(L"file", true);
    return isFile ? line.substr(std::min(line.find('='), line.size() - 1) + 1) : std::string_view();
}

// Returns the text of a playlist with what rename returns for each entry.
std::string RenameEntries(std::string_view text, bool isPLS,
                          const std::function<std::string(std::string_view)> &rename)
{
    std::string renamed;
    size_t copied = 0;
    for (size_t start = 0, end = 0; end < text.size(); start = end + 1) {
        end = std::min(text.find_first_of("\r\n", start), text.size());
        const std::string_view entry = FindEntry(text.substr(start, end - start), isPLS);
        if (entry.empty())
            continue;
        const auto place = static_cast<size_t>(entry.data() - text.data());
        renamed += text.substr(copied, place - copied);
        renamed += rename(entry);
        copied = place + entry.size();
    }
    return renamed.append(text.substr(copied));
}

XStr MakeNewEntry(const XStr &old, const XStr &newPath, const XStr &folder)
{
    if (old.StartsWith(L"/") || old.StartsWith(L"~"))
        return newPath;
    NTag entry;
    entry.Add(L"filename", PlainPath(newPath));
    return EntryPath(entry, EnsureTrailingSlash(PlainPath(folder)), false);   // must not lead through links
}

// Returns the text of a playlist with the new paths of the moved files, for a place in the given folder. It
// is empty if not all of them could get theirs.
std::string MakeUpdatedText(const OutdatedPlaylist &playlist, const std::map<XStr, XStr> &newPaths,
                            const XStr &newFolder)
{
    XMem bytes;
    if (!XFile::LoadFile(playlist.Path, bytes))
        return {};
    const XStr folder = GetParentFolder(playlist.Path), extension = GetFileExtension(playlist.Path);
    const std::string_view text = AsText(bytes);
    const bool isAnsi = !extension.Equals(L".m3u8", true) && XStr::FromUTF8(text).ToUTF8() != text;
    size_t count = 0;
    const auto rename = [&](std::string_view entry) {
        const XStr old = isAnsi ? XStr::FromAnsi(entry) : PathFromOS(entry);
        const auto moved = newPaths.find(PlainPath(ResolveEntry(old, folder)));
        if (moved == newPaths.end())
            return std::string(entry);
        const XStr path = MakeNewEntry(old, moved->second, newFolder);
        const std::string renamed = isAnsi ? path.ToAnsi() : PathToOS(path);
        count += !isAnsi || XStr::FromAnsi(renamed) == path;
        return renamed;
    };
    const std::string updated = RenameEntries(text, extension.Equals(L".pls", true), rename);
    return count == playlist.MissingFiles ? updated : std::string();
}

// Returns false if the playlist stays as it is.
bool UpdatePlaylist(const OutdatedPlaylist &playlist, const std::map<XStr, XStr> &newPaths)
{
    return !IsCueSheet(playlist.Path) && ReplaceFile(playlist.Path, [&](XFile &file) {
        const std::string text = MakeUpdatedText(playlist, newPaths, GetParentFolder(playlist.Path));
        return !text.empty() && file.Write(text.data(), text.size());
    });
}

// Returns the folder to which all files of a playlist were moved from the playlist's own, or nothing.
XStr FindNewFolder(const OutdatedPlaylist &playlist, const std::map<XStr, XStr> &newPaths)
{
    const XStr oldFolder = GetParentFolder(PlainPath(playlist.Path));
    std::set<XStr> newFolders;
    for (const XStr &file : ReadEntries(playlist.Path)) {
        const auto moved = newPaths.find(PlainPath(file));
        if (moved == newPaths.end() || GetParentFolder(moved->first) != oldFolder)
            return {};
        newFolders.insert(GetParentFolder(moved->second));
    }
    return newFolders.size() == 1 ? *newFolders.begin() : XStr();
}

// Returns false if the playlist stays where it is.
bool MovePlaylist(const OutdatedPlaylist &playlist, const std::map<XStr, XStr> &newPaths)
{
    FileStates old;
    old.Add(playlist.Path);
    std::error_code error;
    const bool isLink = fs::is_symlink(PathToOS(playlist.Path), error);   // the playlist itself must move
    const XStr newFolder = isLink || IsCueSheet(playlist.Path) ? XStr() : FindNewFolder(playlist, newPaths);
    const XStr target = newFolder + GetFileName(playlist.Path);
    if (newFolder.IsEmpty() || FileExists(target))
        return false;
    const std::string text = MakeUpdatedText(playlist, newPaths, newFolder);
    const XTempFileNoCreate finished(text.empty() ? XStr() : CreateFileBeside(target, 0600));
    return !finished.IsEmpty() && XFile::WriteTemporaryFile(finished, text.data(), text.size()) &&
           PrepareReplacement(finished, playlist.Path) && old.Contains(playlist.Path) &&
           PlacePreparedFile(finished, target, {}) && DeleteFile(playlist.Path);
}

}   // namespace

std::vector<OutdatedPlaylist> FindOutdatedPlaylists(const XStrList &oldPaths, const XStrList &musicFolders)
{
    std::set<XStr> folders;
    for (const XStr &path : oldPaths)
        for (XStr folder = GetParentFolder(path); folders.insert(folder).second && folder != L"/";)
            folder = GetParentFolder(RemoveTrailingSlashes(folder));
    PlaylistSearch search(oldPaths);
    const XStr home = PlainPath(GetKnownFolder(KnownFolder::Home));
    std::set<XStr> sharedFolders;   // that also hold other things than music
    for (const XStr &path : musicFolders) {
        const XStr musicFolder = RemoveTrailingSlashes(path);
        const XStr plain = PlainPath(musicFolder);   // the old paths have no links
        if (plain == home) {                         // desktops use it if the user has no folder for music
            sharedFolders.insert(home);
            continue;
        }
        if (folders.contains(EnsureTrailingSlash(plain)))
            search.SearchTree(musicFolder);
        if (folders.contains(GetParentFolder(plain)))
            for (const XStr &folder : {GetParentFolder(musicFolder), GetParentFolder(plain)})
                sharedFolders.insert(PlainPath(folder));
    }
    for (const XStr &folder : sharedFolders)
        if (folder != L"/")
            search.SearchSubfolders(folder);
    for (const XStr &folder : folders)
        search.SearchFolder(folder);
    return search.TakeFound();
}

std::vector<OutdatedPlaylist> UpdatePlaylists(const std::map<XStr, XStr> &newPaths,
                                              const XStrList &musicFolders, bool moveAlong)
{
    XStrList oldPaths;
    std::map<XStr, XStr> plainPaths;
    for (const auto &[oldPath, newPath] : newPaths) {
        oldPaths.Add(oldPath);
        plainPaths.emplace(PlainPath(oldPath), newPath);
    }
    std::vector<OutdatedPlaylist> playlists = FindOutdatedPlaylists(oldPaths, musicFolders);
    std::erase_if(playlists, [&](const OutdatedPlaylist &playlist) {
        return (moveAlong && MovePlaylist(playlist, plainPaths)) || UpdatePlaylist(playlist, plainPaths);
    });
    return playlists;
}
