#include "tags/playlists/outdated_playlists.h"

#include "core/files/file.h"
#include "core/files/files.h"
#include "core/files/folders.h"
#include "core/files/placement.h"
#include "core/text/text_tools.h"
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

    void SearchFolder(const XStr &folder) { Search<fs::directory_iterator>(folder); }
    void SearchTree(const XStr &folder) { Search<fs::recursive_directory_iterator>(folder); }
    std::vector<OutdatedPlaylist> TakeFound() { return std::move(found_); }

private:
    template <class Iterator>
    void Search(const XStr &folder)
    {
        std::error_code error;
        for (Iterator entry(PathToOS(folder), fs::directory_options::skip_permission_denied, error), end;
             !error && entry != end; entry.increment(error)) {
            const XStr path = PathFromOS(entry->path().native());
            if (!IsOneOfNoCase(GetFileExtension(path), {L".m3u", L".m3u8", L".pls", L".cue"}) ||
                !searched_.insert(PlainPath(path)).second)
                continue;
            const XStrList files = ReadEntries(path);
            const auto count = std::ranges::count_if(
                files, [&](const XStr &file) { return IsMissing(file, IsCueSheet(path)); });
            if (count)
                found_.push_back({path, static_cast<size_t>(count)});
        }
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
    // The old paths have no links.
    for (const XStr &musicFolder : musicFolders)
        if (folders.contains(EnsureTrailingSlash(PlainPath(musicFolder))))
            search.SearchTree(musicFolder);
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
