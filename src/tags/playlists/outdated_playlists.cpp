#include "tags/playlists/outdated_playlists.h"

#include "core/files/file.h"
#include "core/files/files.h"
#include "core/text/text_tools.h"
#include "tags/playlists/cue_sheet.h"
#include "tags/playlists/m3u.h"
#include "tags/playlists/pls.h"

#include <algorithm>
#include <filesystem>
#include <set>

namespace fs = std::filesystem;

namespace
{

constexpr int64_t MaxPlaylistSize = 16 << 20;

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
    if (IsCueSheet(path))
        return ReadCueSheet(path).Files;
    XMem bytes;
    if (GetFileSize(path) > MaxPlaylistSize || !XFile::LoadFile(path, bytes))
        return {};
    const XStr folder = GetParentFolder(path), extension = GetFileExtension(path);
    Playlist entries;
    if (extension.Equals(L".pls", true))
        PlsReadFromMemory(entries, bytes, folder);
    else
        ReadM3UPlaylist(entries, bytes, extension.Equals(L".m3u8", true), folder);
    XStrList files;
    for (const NTag &entry : entries)
        files.Add(entry.GetValue(L"filename"));
    return files;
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

}   // namespace

std::vector<OutdatedPlaylist> FindOutdatedPlaylists(const XStrList &oldPaths, const XStr &musicFolder)
{
    std::set<XStr> folders;
    for (const XStr &path : oldPaths)
        for (XStr folder = GetParentFolder(path); folders.insert(folder).second && folder != L"/";)
            folder = GetParentFolder(RemoveTrailingSlashes(folder));
    PlaylistSearch search(oldPaths);
    // The old paths have no links.
    if (!musicFolder.IsEmpty() && folders.contains(EnsureTrailingSlash(PlainPath(musicFolder))))
        search.SearchTree(musicFolder);
    for (const XStr &folder : folders)
        search.SearchFolder(folder);
    return search.TakeFound();
}
