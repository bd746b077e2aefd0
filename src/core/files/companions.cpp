#include "core/files/companions.h"

#include "core/files/file_moves.h"
#include "core/files/files.h"
#include "core/files/folders.h"
#include "core/files/placement.h"
#include "core/files/placement_steps.h"
#include "core/threads/abort.h"

#include <algorithm>
#include <cerrno>
#include <functional>
#include <list>

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

namespace
{

// Files can't be renamed from one mount point to another either, even if both show the same volume.
bool IsOnVolumeOf(const XStr &file, const XStr &target)
{
    struct statx status, folder;
    const auto query = [](const XStr &path, struct statx &result) {
        return statx(AT_FDCWD, PathToOS(path).c_str(), 0, STATX_BASIC_STATS | STATX_MNT_ID, &result) == 0;
    };
    return query(file, status) && query(GetParentFolder(target), folder) &&
           status.stx_dev_major == folder.stx_dev_major && status.stx_dev_minor == folder.stx_dev_minor &&
           status.stx_mnt_id == folder.stx_mnt_id;
}

// Places one of several files, in steps that can be undone.
class Placement
{
public:
    Placement(const FileToPlace &file, const ReplaceableFiles &replaceable)
        : file_(file), replaceable_(replaceable)
    {
    }

    const XStr &Target() const { return file_.Target; }

    // Does nearly everything that can fail. No file is replaced yet.
    bool Prepare()
    {
        if (!ResolveTarget(file_.Target, target_, replaces_))
            return false;
        if (replaces_ && !replaceable_.Contains(target_))
            return Fail(EEXIST);
        if (file_.Finished.IsEmpty())
            return true;
        finished_ = file_.Finished;
        if (file_.IsCopied || !IsOnVolumeOf(finished_, target_)) {
            if (!CopyBeside(finished_, target_, copy_))
                return false;
            finished_ = copy_;
        }
        return !replaces_ || PrepareReplacement(finished_, target_);
    }

    // Gives the file that is about to be replaced a second name.
    bool BackUp()
    {
        if (!replaces_)
            return true;
        oldFile_.Assign(CreateFileBeside(target_));
        // A hard link costs nothing, but not every file system supports them.
        return !oldFile_.IsEmpty() && DeleteFile(oldFile_) &&
               (link(PathToOS(target_).c_str(), PathToOS(oldFile_).c_str()) == 0 ||
                CopyFile(target_, oldFile_, true));
    }

    bool Place() const
    {
        if (!finished_.IsEmpty())
            return PlacePreparedFile(finished_, target_, replaceable_);
        return !replaces_ || (replaceable_.Contains(target_) ? DeleteFile(target_) : Fail(EEXIST));
    }

    void Undo()
    {
        ReplaceableFiles newFile;
        if (!finished_.IsEmpty() && !RenameAsNew(target_, finished_))
            newFile.Add(target_);
        if (replaces_)
            (void)PlacePreparedFile(oldFile_, target_, newFile);
        oldFile_.Keep();   // a file that can't be restored keeps its second name
    }

    bool LeavesCopiedFile() const { return !copy_.IsEmpty() && !file_.IsCopied; }
    bool DeleteCopiedFile() const { return !LeavesCopiedFile() || DeleteOriginal(file_.Finished); }

private:
    const FileToPlace &file_;
    const ReplaceableFiles &replaceable_;
    XStr target_;   // without symbolic links
    bool replaces_ = false;
    XStr finished_;
    XTempFileNoCreate copy_;   // of a finished file on another volume
    XTempFileNoCreate oldFile_;
};

using Placements = std::list<Placement>::iterator;

void UndoAll(Placements first, Placements end)
{
    const int error = errno;
    std::for_each(first, end, [](Placement &placed) { placed.Undo(); });
    errno = error;
}

// The last step of moving files to another volume. If the first of them can't be deleted, as on a read-only
// volume, all new files are removed again. Later there is no way back. Returns the placement that failed.
Placement *DeleteCopiedFiles(std::list<Placement> &placements)
{
    const auto failed = std::ranges::find_if_not(placements, &Placement::DeleteCopiedFile);
    if (failed == placements.end())
        return nullptr;
    if (std::none_of(placements.begin(), failed, std::mem_fn(&Placement::LeavesCopiedFile)))
        UndoAll(placements.begin(), placements.end());
    return &*failed;
}

// Returns the placement that failed, with errno; null on success.
Placement *PlaceAll(std::list<Placement> &placements)
{
    for (Placement &placement : placements)
        if (!placement.Prepare())
            return &placement;
    // Only a file that can't be deleted at the end makes it necessary to undo the last placement.
    const bool deletesFiles = std::ranges::any_of(placements, &Placement::LeavesCopiedFile);
    for (Placement &placement : placements)
        if ((deletesFiles || &placement != &placements.back()) && !placement.BackUp())
            return &placement;
    const KL::noAbortScope filesStayTogether;
    for (auto next = placements.begin(); next != placements.end(); ++next) {
        if (!next->Place()) {
            UndoAll(placements.begin(), next);
            return &*next;
        }
    }
    return DeleteCopiedFiles(placements);
}

}   // namespace

XStr PlaceTogether(const std::vector<FileToPlace> &files, const ReplaceableFiles &replaceable)
{
    std::list<Placement> placements;
    for (const FileToPlace &file : files)
        placements.emplace_back(file, replaceable);
    const Placement *const failed = PlaceAll(placements);
    return failed ? failed->Target() : XStr();
}

XStr GetCorrectionPath(const XStr &path)
{
    const XStr title = RemoveFileExtension(path);
    const XStr usual = title + (path.EndsWith(L"V") ? L".WVC" : L".wvc");
    if (FileExists(usual))
        return usual;
    for (const XStr &audio : {title + L".wv", title + L".WV", path}) {
        const bool belongsToOther = audio != path && FileExists(audio);
        for (const wchar_t *letter : {L"c", L"C"})
            if (!belongsToOther && FileExists(audio + letter))
                return audio + letter;
    }
    return usual;
}

XStr FindCorrectionFile(const XStr &path)
{
    const XStr correction = path.EndsWith(L".wv", true) ? GetCorrectionPath(path) : XStr();
    return FileExists(correction) ? correction : XStr();
}

std::optional<XStrList> FindCompanions(const XStr &file)
{
    XStrList companions;
    XFindFile other(L"*.*", GetParentFolder(file));
    while (other.FindNext())
        if (GetFileName(other) != GetFileName(file) && GetFileTitle(other) == GetFileTitle(file))
            companions.Add(other);
    if (other.HasFailed())
        return {};
    return companions;
}

XStr PlaceWithCompanions(const XStr &file, const XStr &target, const ReplaceableFiles &replaceable)
{
    const std::optional<XStrList> companions = FindCompanions(file);
    if (!companions)
        return {};
    return TryNumberedPaths(target, [&](const XStr &path, int) {
        std::vector<FileToPlace> files = {{file, path}};
        for (const XStr &companion : *companions)
            files.push_back({companion, RemoveFileExtension(path) + GetFileExtension(companion)});
        // An old correction file does not fit the new audio.
        const XStr correction = GetCorrectionPath(path);
        const auto isPlaced = [&](const FileToPlace &other) { return other.Target == correction; };
        if (path.EndsWith(L".wv", true) && std::ranges::none_of(files, isPlaced))
            files.push_back({XStr(), correction});
        return PlaceTogether(files, replaceable).IsEmpty();
    });
}
