#include "conversion/disconnected_disks.h"

#include "core/application.h"
#include "core/files/file.h"
#include "core/files/files.h"
#include "core/files/folders.h"
#include "core/text/options.h"
#include "platform/volumes.h"

#include <algorithm>

namespace
{

XStr RecordFolder()
{
    return GetAppFolderPath(L"DisconnectedDisks/");
}

bool IsDisconnected(const XListElementValue &record)
{
    const std::string folder = PathToOS(record.Value(L"folder"));
    MountedVolumes volumes;
    volumes.Add(PathToOS(record.Value(L"volume")));
    // The file manager has one mount for all phones and shares, which stays.
    const std::string removable = FindRemovableVolume(folder);
    return !volumes.IsStillMounted(folder) || (!removable.empty() && !FileExists(PathFromOS(removable)));
}

XStrList FindFilesOf(const XListElementValue &record)
{
    XStrList files;
    for (const auto &[name, value] : record)
        if (name == L"file")
            files.Add(value);
    const XStr ending = record.Value(L"ending");
    for (XFindFile entry(L"*" + ending, record.Value(L"folder")); !ending.IsEmpty() && entry.FindNext();)
        files.Add(entry);
    return files;
}

}   // namespace

void DeleteWhenReconnected(const XStr &output, const XStr &mountPoint, const XStrList &temporaryFiles,
                           const XStr &ending)
{
    const XStr folder = GetParentFolder(output);
    XListElementValue record;
    record.Add(L"volume", mountPoint);
    record.Add(L"folder", folder);
    record.Add(L"ending", ending);
    for (const XStr &file : temporaryFiles)
        if (GetParentFolder(file) == folder)
            record.Add(L"file", file);
    // The system may notice only later that a removable disk is gone.
    if (FindRemovableVolume(PathToOS(folder)).empty() && !IsDisconnected(record))
        return;
    const std::string text = PathToOS(record.ToCommandLine());
    // Without the record, the unfinished files stay, but nothing else is lost.
    (void)(CreateFolderPath(RecordFolder()) &&
           XFile::WriteTemporaryFile(RecordFolder() + MakeUniqueTag(), text.data(), text.size()));
}

void DeleteFilesOnReconnectedDisks()
{
    constexpr uint64_t tolerance = 20'000'000;   // FAT stores times in steps of two seconds
    for (XFindFile entry(L"*", RecordFolder()); entry.FindNext();) {
        XMem text;
        if (!XFile::LoadExistingFile(entry, text))
            continue;
        const XListElementValue record(PathFromOS(std::string(text.begin(), text.end())));
        if (IsDisconnected(record))
            continue;
        // A later conversion may be writing a file of the same name.
        const auto isGone = [&](const XStr &file) {
            return !FileExists(file) || GetFileModificationTime(file) > entry.GetModifiedTime() + tolerance ||
                   DeleteFile(file);
        };
        if (std::ranges::all_of(FindFilesOf(record), isGone))
            DeleteFile(entry);
    }
}
