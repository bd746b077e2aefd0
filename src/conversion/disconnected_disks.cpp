#include "conversion/disconnected_disks.h"

#include "conversion/volume_paths.h"
#include "core/application.h"
#include "core/files/files.h"
#include "core/files/folders.h"
#include "core/files/placement.h"
#include "core/text/options.h"
#include "platform/volumes.h"

#include <algorithm>
#include <cerrno>
#include <csignal>

namespace
{

XStr ListFolder()
{
    return GetAppFolderPath(L"DisconnectedDisks/");
}

bool OpenLocked(XFile &file, const XStr &path, XFile::Disposition disposition)
{
    constexpr bool isLockShared = false;
    return file.Open(path, XFile::Access::ReadWrite, disposition, XFile::Locking::Try, isLockShared);
}

bool IsDisconnected(const XStr &path, const XStr &mountPoint)
{
    const std::string folder = PathToOS(path);
    MountedVolumes volumes;
    volumes.Add(PathToOS(mountPoint));
    // The file manager has one mount for all phones and shares, which stays.
    const std::string removable = FindRemovableVolume(folder);
    return !volumes.IsStillMounted(folder) || (!removable.empty() && !FileExists(PathFromOS(removable)));
}

bool DeleteUnfinished(const XStr &path)
{
    bool isFolder = false;   // of a source that is split
    return !FileExists(path, &isFolder) || (isFolder ? DeleteFolderContents(path, true) : DeleteFile(path));
}

// Returns false if that has to be tried again at the next run.
bool DeleteFilesOf(const XListElementValue &list, const VolumePaths &paths)
{
    // The disk may be mounted elsewhere now. Lists of an earlier version have only the folder.
    const XStr place = paths.FromStored(list.Value(L"place")),
               folder = place.IsEmpty() ? list.Value(L"folder") : place, tag = list.Value(L"tag");
    const pid_t worker = list.IntValue(L"worker");
    if (folder.IsEmpty() || tag.IsEmpty() || worker <= 0)
        return true;
    if (!folder.StartsWith(L"/") || IsDisconnected(folder, list.Value(L"volume")))
        return false;
    XStrList files;
    for (XFindFile file(L"*", folder); file.FindNext();)
        if (file.Contains(L".tmp-" + tag) || file.EndsWith(GetUnfinishedFileEnding(worker)))
            files.Add(file);
    // Some network folders know no locks, so that this may be the list of a running conversion. Or a later
    // process has got the worker's number, and is writing such files.
    const bool isRunning = kill(worker, 0) == 0 || errno != ESRCH;
    return files.IsEmpty() || (!isRunning && std::ranges::all_of(files, DeleteUnfinished));
}

}   // namespace

// Errors are ignored: without the list, the unfinished files may stay, but nothing else is lost.
UnfinishedFiles::UnfinishedFiles(const XStr &output, XStr mountPoint, const XStr &tag, pid_t worker)
    : folder_(GetParentFolder(output)), mountPoint_(std::move(mountPoint))
{
    XListElementValue list;
    list.Add(L"volume", mountPoint_);
    list.Add(L"folder", folder_);
    list.Add(L"place", VolumePaths().ToStored(folder_));
    list.Add(L"tag", tag);
    list.AddInt(L"worker", worker);
    const std::string text = PathToOS(list.ToCommandLine());
    (void)(CreateFolderPath(ListFolder()) &&
           OpenLocked(list_, ListFolder() + tag, XFile::Disposition::CreateNew) &&
           list_.Write(text.data(), text.size()) && (IsOnFixedVolume(PathToOS(folder_)) || list_.Sync()));
}

void UnfinishedFiles::Close(bool wasCompleted)
{
    // The system may notice only later that a removable disk is gone.
    const bool isKept = !wasCompleted && (!FindRemovableVolume(PathToOS(folder_)).empty() ||
                                          IsDisconnected(folder_, mountPoint_));
    if (list_.IsOpen() && !isKept)
        DeleteFile(list_.Path());
    list_.Close();
}

void DeleteFilesOnReconnectedDisks()
{
    const VolumePaths paths;
    for (XFindFile path(L"*", ListFolder()); path.FindNext();) {
        XFile list;
        if (!OpenLocked(list, path, XFile::Disposition::OpenExisting))
            continue;   // the conversion is running
        std::string text(static_cast<size_t>(std::max<int64_t>(list.GetSize(), 0)), ' ');
        if (list.ReadExactly(text.data(), text.size()) &&
            DeleteFilesOf(XListElementValue(PathFromOS(text)), paths))
            DeleteFile(path);
    }
}
