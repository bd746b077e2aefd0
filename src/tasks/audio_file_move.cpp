/*
 * Moves one audio file with its companions, and handles the pictures that the songs of a folder
 * share. MoveAudioFile places the song together with a WavPack correction file. Only when that has
 * succeeded do its picture and lyrics follow, and a failure there is reported without undoing the
 * move. The functions for album pictures work on whole folders: the copies are made first, and the
 * originals are removed once no audio is left beside them and the copies match. Failing file
 * operations leave their cause in errno, which has to be read before another call changes it.
 */
#include "tasks/audio_file_move.h"

#include "core/files/companions.h"
#include "core/files/disc_folders.h"
#include "core/files/emptied_folders.h"
#include "core/files/file_moves.h"
#include "core/files/file_numbers.h"
#include "core/files/files.h"
#include "core/files/folders.h"
#include "core/files/free_names.h"
#include "core/text/text_tools.h"
#include "engine/queries/media_format_filter.h"
#include "platform/volumes.h"

#include <algorithm>
#include <cerrno>
#include <filesystem>

namespace fs = std::filesystem;

namespace
{

// Returns nothing if pictures are not to be moved.
std::vector<XStr> ListPictures(const XStr &folder, const XListElementValue &options, bool ofAlbum)
{
    // With ofAlbum the list holds the files with the name of an album picture, otherwise the
    // remaining JPEG files. No file is in both lists, so a picture follows either its song or its
    // album.
    std::vector<XStr> pictures;
    if (options.Contains(L"extablumart"))
        for (XFindFile file(L"*.*", folder); file.FindNext();)
            if (const bool isOfAlbum = IsAlbumPictureName(GetFileName(file));
                !file.IsDirectory() && isOfAlbum == ofAlbum &&
                (isOfAlbum || IsOneOfNoCase(GetFileExtension(file), {L".jpg", L".jpeg"})))
                pictures.push_back(file);
    return pictures;
}

void ReportStayingFile(const XStr &file, const XStr &path, int error, const STNStdReport &report)
{
    StdReportInfo(error == EEXIST
                      ? L"'" + file + L"' stays where it is: '" + path + L"' is another file."
                      : L"Could not move '" + file + L"' to '" + path + L"' : " + GetErrnoText(error),
                  report);
}

// A picture with the name of the audio file gets that file's new name.
void MovePicture(const XStr &source, const XStr &target, const XListElementValue &options,
                 const STNStdReport &report)
{
    // The audio file has already left this folder, so source serves only as a name to compare
    // with.
    for (const XStr &picture : ListPictures(GetParentFolder(source), options, false)) {
        // When "Old.flac" becomes "New.flac", "Old.JPG" becomes "New.jpg" in the new folder.
        const XStr path = RemoveFileExtension(target) + GetFileExtension(picture).Lower();
        if (GetFileTitle(picture).Equals(GetFileTitle(source), true) && !MoveFile(picture, path))
            ReportStayingFile(picture, path, errno, report);
    }
}

// Players find lyrics only by the name of the song. They are copied while it is still there in another
// format.
void MoveLyrics(const XStr &source, const XStr &target, const STNStdReport &report)
{
    const XStr name = RemoveFileExtension(source), extension = FileExists(name + L".lrc") ? L".lrc" : L".LRC",
               lyrics = name + extension, path = RemoveFileExtension(target) + extension;
    if (!FileExists(lyrics))
        return;
    const QXMediaFormatFilter formats;
    // If the companions can't be determined, the lyrics count as belonging to this file alone and
    // are moved.
    const XStrList others = FindCompanions(source).value_or(XStrList());
    const bool isShared =
        std::ranges::any_of(others, [&](const XStr &file) { return formats.isMediaFile(file); });
    if (isShared ? CopyFile(lyrics, path, true) : MoveFile(lyrics, path))
        return;
    // The error is saved first, since comparing the files may change errno. Equal lyrics at the
    // new path are no failure. The old ones are then deleted unless another format needs them or
    // both paths are the same file, in which case the only copy would be lost.
    if (const int error = errno; !HaveSameContents(lyrics, path))
        ReportStayingFile(lyrics, path, error, report);
    else if (!isShared && !IsSameFile(lyrics, path))
        (void)DeleteFile(lyrics);   // it was copied with the other format
}

// Returns whether the pictures of the folder still belong to songs there. Those in the folders of discs
// count, too.
bool ContainsAudio(const XStr &folder, bool inAllSubfolders)
{
    const QXMediaFormatFilter formats;
    std::error_code error;
    for (fs::recursive_directory_iterator entry(PathToOS(folder), error), end; !error && entry != end;
         entry.increment(error)) {
        const XStr path = PathFromOS(entry->path().string());
        if (formats.isMediaFile(path))
            return true;
        // Without inAllSubfolders the search enters only the folders of discs, so songs of other
        // albums further down don't count.
        if (!inAllSubfolders && GetAlbumFolderOfDisc(path).IsEmpty())
            entry.disable_recursion_pending();
    }
    // A folder that can't be read completely counts as one with audio, so RemoveCopiedPictures
    // deletes nothing there.
    return static_cast<bool>(error);
}

bool CreateFolderAndPlace(const std::vector<FileToPlace> &files, const ReplaceableFiles &replaceable)
{
    // Without this check, the folders could be created on the disk that holds the mount point. The
    // first target stands for all, since the files go to the same folder.
    if (!MountedVolumes().IsStillMounted(PathToOS(files[0].Target))) {
        errno = ENODEV;
        return false;
    }
    // Creating the folder is part of the step, so that the second try makes it again. There is
    // only one such try, so a missing source, which also gives ENOENT, still ends in failure.
    const auto place = [&] {
        return CreateFolderPath(GetParentFolder(files[0].Target)) &&
               PlaceTogether(files, replaceable).IsEmpty();
    };
    // Another worker may have removed the new folder while it was empty.
    return place() || (errno == ENOENT && place());
}

}   // namespace

bool MoveAudioFile(const XStr &source, const XStr &target, const XListElementValue &options,
                   const ReplaceableFiles &replaceable, const STNStdReport &report)
{
    std::vector<FileToPlace> files = {{source, target}};
    // A hybrid WavPack file is lossy without its correction file, and can't be read with that of another
    // file.
    if (source.EndsWith(L".wv", true))
        files.push_back({FindCorrectionFile(source), GetCorrectionPath(target)});
    if (!CreateFolderAndPlace(files, replaceable))
        return false;
    MovePicture(source, target, options, report);
    MoveLyrics(source, target, report);
    // This comes last, because a picture or lyrics file still waiting to be moved would keep the
    // folder from being empty.
    if (options.Contains(L"rmvemptyfolders"))
        RemoveEmptiedFolders(GetParentFolder(source));
    return true;
}

void CopyAlbumPictures(const XStr &oldFolder, const XStr &newFolder, const XListElementValue &options,
                       const STNStdReport &report)
{
    for (const XStr &picture : ListPictures(oldFolder, options, true)) {
        // The name is appended directly, so newFolder must end with a separator.
        const XStr path = newFolder + GetFileName(picture);
        if (CopyFile(picture, path, true))
            continue;
        const int error = errno;
        // An identical picture may be there already, for example from an earlier copy, and needs
        // no report.
        if (!HaveSameContents(picture, path))
            ReportStayingFile(picture, path, error, report);
    }
}

void RemoveCopiedPictures(const XStr &oldFolder, const std::set<XStr> &newFolders,
                          const XListElementValue &options, bool areAboveDiscs)
{
    // Must be called after the songs have been moved: as long as ContainsAudio finds one,
    // everything stays.
    const std::vector<XStr> pictures = ListPictures(oldFolder, options, true);
    if (pictures.empty() || ContainsAudio(oldFolder, areAboveDiscs))
        return;
    // A single folder without a matching copy keeps the picture here. newFolders must name at
    // least one folder, since all_of is also true for an empty set.
    for (const XStr &picture : pictures)
        if (std::ranges::all_of(newFolders, [&](const XStr &folder) {
                // If a new folder is the old one, the picture would match itself and be deleted
                // without a copy, hence the check for the same file.
                const XStr copy = folder + GetFileName(picture);
                return !IsSameFile(picture, copy) && HaveSameContents(picture, copy);
            }))
            (void)DeleteFile(picture);   // the copies are complete
    if (options.Contains(L"rmvemptyfolders"))
        RemoveEmptiedFolders(oldFolder);
}

void ReportLeftPictures(const XStr &oldFolder, const XStr &newFolder, const STNStdReport &report)
{
    // There is nothing to tell while songs remain in the old folder, or if the new one has an
    // album picture already.
    if (ContainsAudio(oldFolder, false) || !ListAlbumPictures(newFolder).empty())
        return;
    // ListPictures would return nothing here, because the option for moving pictures is not set.
    for (const XStr &picture : ListAlbumPictures(oldFolder))
        StdReportInfo(
            LeftCoverMessage + picture +
                L"' stays in its folder, since \"Move album art files along\" is not ticked. You can "
                L"move it to '" +
                newFolder + L"'.",
            report);
}

void ReportKeptPictures(const XStr &folder, const XStr &reason, const XListElementValue &options,
                        const STNStdReport &report)
{
    // Without "extablumart" the list is empty and nothing is reported. The reason becomes the end
    // of a sentence, so it must come without a full stop.
    for (const XStr &picture : ListPictures(folder, options, true))
        StdReportInfo(L"'" + picture + L"' stays where it is: " + reason + L".", report);
}
