#include "cdrip/encoding/rip_folders.h"

#include "core/files/files.h"
#include "core/files/folders.h"
#include "core/files/paths.h"

#include <algorithm>

#include <fcntl.h>

namespace fs = std::filesystem;

// Returns the present path of an open folder; empty if it is unknown.
static fs::path FindPath(const clFD &folder)
{
    std::error_code error;
    const fs::path link = "/proc/self/fd/" + std::to_string(folder.fd());
    const fs::path path = fs::read_symlink(link, error);
    return fs::equivalent(path, link, error) ? path : fs::path();   // not if it was deleted or unmounted
}

static bool IsInTrash(const fs::path &path)
{
    return std::ranges::any_of(
        path, [](const fs::path &name) { return name == "Trash" || name.native().starts_with(".Trash"); });
}

static clFD OpenFolder(const XStr &folder)
{
    return clFD(open(PathToOS(folder).c_str(), O_PATH | O_DIRECTORY | O_CLOEXEC));
}

XStr GetFolderNumber(const XStr &folder)
{
    const std::optional<FileIdentity> identity = GetFileIdentity(folder);
    return identity && HasLastingInode(folder) ? XStr::FromInt64(static_cast<int64_t>(identity->second))
                                               : XStr();
}

void RipFolders::Watch(const XStr &folder)
{
    if (folders_.contains(folder))
        return;
    clFD descriptor = OpenFolder(folder);
    if (fs::path path = descriptor.isOpen() ? FindPath(descriptor) : fs::path(); !path.empty())
        folders_[folder] = {std::move(descriptor), std::move(path)};
}

// A copy of the folder has the same files, and a new folder can get the number of a deleted one. Only the
// renamed folder has both.
void RipFolders::WatchRenamed(const XStr &temporaryName, const XStr &folderNumber)
{
    const XStr folder = GetParentFolder(temporaryName);
    if (folderNumber.IsEmpty() || GetFolderNumber(folder) == folderNumber || folders_.contains(folder))
        return;
    for (XFindFile entry(L"*", GetParentFolder(RemoveTrailingSlashes(folder))); entry.FindNext();)
        if (entry.IsDirectory() && GetFolderNumber(entry) == folderNumber &&
            FileExists(EnsureTrailingSlash(entry) + GetFileName(temporaryName)))
            folders_[folder] = {OpenFolder(entry), PathToOS(folder)};
}

void RipFolders::Update(XStr &path) const
{
    const auto folder = folders_.find(GetParentFolder(path));
    if (folder == folders_.end())
        return;
    const fs::path now = FindPath(folder->second.Descriptor);
    if (!now.empty() && now != folder->second.Path && !IsInTrash(now))
        path = EnsureTrailingSlash(PathFromOS(now.native())) + GetFileName(path);
}

void RipFolders::Update(STCDTrack &track) const
{
    for (STTrackEncoder &output : track.lstTrackEncoders)
        Update(output);
    for (STEarlierOutput &output : track.lstEarlierOutputs)
        Update(output.Path);
}

void RipFolders::Update(STTrackEncoder &output) const
{
    // Who renames an album while it is ripped again wants to keep its old files.
    const bool isPlaced = output.IsComplete && output.TemporaryName.IsEmpty();
    XStr outputName = output.OutputName;
    Update(outputName);
    if (isPlaced || outputName == output.OutputName || !FileExists(outputName)) {
        output.OutputName = outputName;
        Update(output.OlderFile);
        for (RippedFile &file : output.RemainingFiles)
            Update(file.Path);
        for (XStr &companion : output.Companions)
            Update(companion);
    }
    // A worker that started after the renaming has created the old folder again. Only the empty file that it
    // should replace is in the renamed one.
    XStr temporaryName = output.TemporaryName;
    Update(temporaryName);
    if (temporaryName != output.TemporaryName && FileExists(output.TemporaryName) &&
        GetFileSize(temporaryName) <= 0)
        DeleteFile(temporaryName);
    else
        output.TemporaryName = temporaryName;
}
