/*
 * Keeps a chosen folder as its last known path and, where the path may change, as a bookmark that
 * names the volume and the folder on it. A location made from a path alone counts as resolved,
 * while one with a bookmark has to be resolved before its path can be relied on. Resolving looks
 * for the present mount point of the volume, updates the path, and remembers a failure for a
 * while. The check for writing builds on this: it needs a reachable folder first, then creates the
 * folder and a test file.
 */
#include "naming/location.h"

#include "core/application.h"
#include "core/clock.h"
#include "core/files/file.h"
#include "core/files/files.h"
#include "core/text/options.h"
#include "naming/friendly_names.h"
#include "platform/volumes.h"

#include <cerrno>

// A path of "/" would lose its one character and look like no folder at all, so it is restored. An
// empty path stays empty.
static XStr WithoutLastSlash(std::wstring_view folder)
{
    const XStr path = RemoveTrailingSlashes(folder);
    return path.IsEmpty() && !folder.empty() ? L"/" : path;
}

// Reverses the encoding at the end of bookmark(). Both must change together, because stored
// bookmarks are read here.
static XListElementValue ParseBookmark(const XMem &bookmark)
{
    return XListElementValue(PathFromOS({reinterpret_cast<const char *>(bookmark.data()), bookmark.size()}));
}

ZKTLocationDescriptor ZKTLocationDescriptor::withURL(std::wstring_view folder)
{
    ZKTLocationDescriptor location;
    location.url_ = WithoutLastSlash(folder);
    location.friendlyName_ = friendlyFolderName(location.url_);
    return location;
}

ZKTLocationDescriptor ZKTLocationDescriptor::withDefaultFolder()
{
    return withURL(GetKnownFolder(KnownFolder::Music));
}

ZKTLocationDescriptor ZKTLocationDescriptor::withBookmark(const XMem &bookmark,
                                                          std::wstring_view friendlyName,
                                                          std::wstring_view lastKnownURL)
{
    // The ripper stores no path while the disk is missing.
    ZKTLocationDescriptor location =
        withURL(lastKnownURL.empty() ? ParseBookmark(bookmark).Value(L"path") : XStr(lastKnownURL));
    if (!friendlyName.empty())
        location.friendlyName_ = friendlyName;
    location.bookmark_ = bookmark;
    // A bookmark has to be looked up before the path counts. Without one, the path is all there
    // is.
    location.resolved_ = bookmark.empty();
    return location;
}

ZKTLocationDescriptor ZKTLocationDescriptor::withRecentFolder(std::wstring_view folder,
                                                              const XStrList &bookmarks)
{
    const ZKTLocationDescriptor location = withURL(folder);
    for (const XStr &text : bookmarks) {
        const XListElementValue fields(text);
        XMem bookmark;
        if (fields.Value(L"path") == location.url_ && fields.BinaryValue(L"bookmark", bookmark))
            return withBookmark(bookmark, {}, folder);
    }
    return location;
}

void ZKTLocationDescriptor::updateIn(XStrList &bookmarks) const
{
    // Counting down keeps RemoveAt() from shifting entries that are still to be checked. The old
    // entry goes in any case, so that a folder whose path is now enough loses its bookmark.
    for (size_t i = bookmarks.Count(); i-- > 0;)
        if (XListElementValue(bookmarks[i]).Value(L"path") == url_)
            bookmarks.RemoveAt(i);
    if (canStoreAsURL())
        return;
    XListElementValue fields;
    fields.Add(L"path", url_);
    fields.AddBinary(L"bookmark", bookmark());
    bookmarks.InsertAt(0, fields.ToCommandLine());
}

static VolumeFolder GetPlace(const XListElementValue &bookmark)
{
    return {PathToOS(bookmark.Value(L"volume")), PathToOS(bookmark.Value(L"folder"))};
}

// The bookmark is an option string, encoded as a path.
XMem ZKTLocationDescriptor::bookmark() const
{
    // One without a volume may have been made while the disk was missing.
    if (url_.IsEmpty() || !GetPlace(ParseBookmark(bookmark_)).Volume.empty())
        return bookmark_;
    // A bookmark with a volume was returned unchanged above, even if another disk is mounted there
    // now. Here, the disk at the path is recorded. If it can't be determined, the bookmark holds
    // just the path.
    const VolumeFolder place = LocateOnVolume(PathToOS(url_));
    XListElementValue fields;
    fields.Add(L"path", url_);
    if (!place.Volume.empty()) {
        fields.Add(L"volume", PathFromOS(place.Volume));
        fields.Add(L"folder", PathFromOS(place.Folder));
    }
    const std::string bytes = PathToOS(fields.ToCommandLine());
    return XMem(bytes.begin(), bytes.end());
}

bool ZKTLocationDescriptor::canStoreAsURL() const
{
    const std::string path = PathToOS(url_);
    const VolumeFolder place = GetPlace(ParseBookmark(bookmark_));
    // While the disk is missing, the path leads to another place on the disk of its mount point.
    return FindRemovableVolume(path).empty() && !IsOnShare(path) && IsOnFixedVolume(path) &&
           !place.IsOnShare() && (place.Volume.empty() || LocateOnVolume(path).Folder == place.Folder);
}

bool ZKTLocationDescriptor::resolve(bool mount)
{
    constexpr uint32_t pauseMs = 60000;
    if (resolved_)
        return true;
    // The pause is shared: a failed attempt without mounting also delays the next one that would
    // mount.
    if (failedAt_ && GetTickCountMs() - *failedAt_ < pauseMs)
        return false;
    const XListElementValue fields = ParseBookmark(bookmark_);
    const VolumeFolder place = GetPlace(fields);
    const XStr path = fields.Value(L"path", url_);
    XStr found = path;
    // Without a volume, the path is accepted as it is, and resolving succeeds unless it is empty.
    if (!place.Volume.empty()) {
        found = WithoutLastSlash(PathFromOS(FindMountedFolder(place, mount)));
        // The volume is unknown, but the folder exists on a built-in disk: the disk was replaced.
        if (found.IsEmpty() && canStoreAsURL() && !LocateOnVolume(PathToOS(path)).Volume.empty())
            found = path;
    }
    resolved_ = !found.IsEmpty();
    // The path is replaced only on success, so that the last known one remains for messages and
    // for isOnOtherDisk().
    if (resolved_)
        url_ = found;
    else
        failedAt_ = GetTickCountMs();
    return resolved_;
}

bool ZKTLocationDescriptor::isReachable()
{
    // A resolved location stays resolved when its disk is removed later, so the mounted volumes
    // are checked each time.
    return resolveAndMount() && MountedVolumes().IsStillMounted(PathToOS(url_));
}

bool ZKTLocationDescriptor::isWriteProtected() const
{
    return MountedVolumes().IsWriteProtected(PathToOS(url_));
}

bool ZKTLocationDescriptor::isOnOtherDisk()
{
    if (resolve())
        return false;
    // The folder on the volume must be the same, too. Below an empty mount point, the path belongs
    // to the disk that holds the mount point, where the folder is a longer one.
    const VolumeFolder expected = GetPlace(ParseBookmark(bookmark_)), found = LocateOnVolume(PathToOS(url_));
    return !found.Volume.empty() && found.Volume != expected.Volume && found.Folder == expected.Folder;
}

XStr ZKTLocationDescriptor::missingDiskAdvice()
{
    if (isOnOtherDisk())
        return L"Another disk is mounted there, or it was formatted. To use it, choose the folder again.";
    const XStr reason = L"Its disk or share is not mounted.";
    const MountedVolumes volumes;
    const std::string path = PathToOS(url_);
    // The desktop removes the mount points of sticks.
    return volumes.IsOnFixedPoint(path) || !FileExists(PathFromOS(volumes.FindPoint(path)))
               ? reason
               : reason + L" To use the folder without it, choose it again in the file dialog.";
}

void ZKTLocationDescriptor::acceptOtherDisk()
{
    // Replacing the whole object drops the old bookmark, so that the next call of bookmark()
    // describes the disk mounted now.
    if (isOnOtherDisk())
        *this = withURL(url_);
}

bool ZKTLocationDescriptor::prepareFolder()
{
    if (!isReachable()) {
        errno = ENODEV;
        return false;
    }
    if (!CreateFolderPath(url_))
        return false;
    const XStr path = AppendPathComponent(url_, L".vellumsong-write-test");
    XFile file;
    // Another process that makes the same check may have deleted the file already.
    return file.Create(path) && file.Close() && (DeleteFile(path) || errno == ENOENT);
}

bool ZKTLocationDescriptor::operator==(const ZKTLocationDescriptor &other) const
{
    // Equal bookmarks match two copies of a stored location of which one has been resolved to a
    // new mount point.
    return url_ == other.url_ || bookmark() == other.bookmark();
}
