#include "tasks/audio_file_move.h"

#include "core/files/companions.h"
#include "core/files/emptied_folders.h"
#include "core/files/file_moves.h"
#include "core/files/files.h"
#include "core/files/folders.h"
#include "platform/volumes.h"

#include <algorithm>
#include <cerrno>

namespace
{

// Pictures of the album keep their names. A picture with the name of the audio file gets that file's new
// name.
void MoveImages(const XStr &source, const XStr &target, const STNStdReport &report)
{
    constexpr std::wstring_view albumImages[] = {L"folder.jpg", L"cover.jpg", L"coverart.jpg", L"album.jpg",
                                                 L"artwork.jpg"};
    const auto move = [&report](const XStr &image, const XStr &path) {
        if (!MoveFile(image, path) && errno != EEXIST)
            StdReportInfo(L"Could not move '" + image + L"' to '" + path + L"' : " + GetLastErrorText(),
                          report);
    };
    std::vector<XStr> images;
    for (XFindFile image(L"*.jpg", GetParentFolder(source)); image.FindNext();)
        images.push_back(image);
    for (const XStr &image : images) {
        const XStr name = GetFileName(image);
        const auto isNamed = [&](std::wstring_view other) { return name.Equals(other, true); };
        if (std::ranges::any_of(albumImages, isNamed))
            move(image, GetParentFolder(target) + name);
        else if (isNamed(GetFileTitle(source) + L".jpg"))
            move(image, RemoveFileExtension(target) + L".jpg");
    }
}

bool CreateFolderAndPlace(const std::vector<FileToPlace> &files, const ReplaceableFiles &replaceable)
{
    if (!MountedVolumes().IsStillMounted(PathToOS(files[0].Target))) {
        errno = ENODEV;
        return false;
    }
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
    if (options.Contains(L"extablumart"))
        MoveImages(source, target, report);
    if (options.Contains(L"rmvemptyfolders"))
        RemoveEmptiedFolders(GetParentFolder(source));
    return true;
}
