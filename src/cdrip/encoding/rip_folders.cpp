#include "cdrip/encoding/rip_folders.h"

#include "core/files/files.h"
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

// A folder that was moved elsewhere, such as to the trash, differs in more than one name.
static bool WasRenamed(const fs::path &from, const fs::path &to)
{
    const auto [oldName, newName] = std::ranges::mismatch(from, to);
    return oldName != from.end() && newName != to.end() &&
           std::equal(std::next(oldName), from.end(), std::next(newName), to.end());
}

void RipFolders::Watch(const XStr &folder)
{
    if (folders_.contains(folder))
        return;
    clFD descriptor(open(PathToOS(folder).c_str(), O_PATH | O_DIRECTORY | O_CLOEXEC));
    if (fs::path path = descriptor.isOpen() ? FindPath(descriptor) : fs::path(); !path.empty())
        folders_[folder] = {std::move(descriptor), std::move(path)};
}

void RipFolders::Update(XStr &path) const
{
    const auto folder = folders_.find(GetParentFolder(path));
    if (folder == folders_.end())
        return;
    if (const fs::path now = FindPath(folder->second.Descriptor); WasRenamed(folder->second.Path, now))
        path = EnsureTrailingSlash(PathFromOS(now.native())) + GetFileName(path);
}

void RipFolders::Update(STCDTrack &track) const
{
    for (STTrackEncoder &output : track.lstTrackEncoders) {
        for (XStr *const path : {&output.OutputName, &output.OlderFile})
            Update(*path);
        // A worker that started after the renaming has created the old folder again. Only the empty file that
        // it should replace is in the renamed one.
        XStr temporaryName = output.TemporaryName;
        Update(temporaryName);
        if (temporaryName != output.TemporaryName && FileExists(output.TemporaryName))
            DeleteFile(temporaryName);
        else
            output.TemporaryName = temporaryName;
        for (XStr &companion : output.Companions)
            Update(companion);
    }
    for (STEarlierOutput &output : track.lstEarlierOutputs)
        Update(output.Path);
}
