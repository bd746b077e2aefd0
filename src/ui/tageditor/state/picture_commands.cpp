/*
 * Applies picture commands to a list of files. Importing and resizing change only the pictures in
 * the editing states, while exporting leaves these alone and writes into the folders. Work is
 * shared between files: importing and resizing remember the previous file's result, exporting each
 * folder that it has handled.
 */
#include "ui/tageditor/state/picture_commands.h"

#include "artwork/tag_artwork.h"
#include "core/files/disc_folders.h"
#include "core/files/file.h"
#include "core/files/files.h"
#include "core/files/folders.h"
#include "core/files/free_names.h"
#include "core/files/paths.h"
#include "core/files/placement.h"

#include <cerrno>
#include <set>

constexpr const wchar_t *PictureName = L"Folder.jpg";

bool importFolderPictures(EditStates files, const std::function<std::optional<XMem>(const XStr &)> &read)
{
    bool isAnyFound = false;
    XStr lastFolder;
    std::optional<XMem> bytes;
    for (ZKTEditTagsIntermediate &file : files) {
        // Songs of one folder in a row share one read; folders in the order A, A, B need two
        // reads, A, B, A three.
        if (const XStr folder = GetParentFolder(file.url); folder != lastFolder) {
            lastFolder = folder;
            bytes = read(FindAlbumPicture(folder));
        }
        if (bytes && !bytes->empty()) {
            setFrontCover(file.artwork, *bytes);
            isAnyFound = true;
        }
    }
    return isAnyFound;
}

// Returns false with errno on failure; it is EEXIST if another file may not be replaced.
static bool writePicture(const XMem &bytes, const XStr &path, const ReplaceableFiles &replaceable)
{
    // The picture is placed only after it was written completely, so a failed write leaves the
    // existing one as it was.
    const XTempFileNoCreate finished(CreateFileBeside(path));
    return !finished.IsEmpty() && XFile::WriteTemporaryFile(finished, bytes.data(), bytes.size()) &&
           PlaceFile(finished, path, replaceable);
}

static XStr describePicture(const XMem &bytes)
{
    auto [pixels, size] = QXArtworkElem({}, {}, bytes).artworkInfoLines();
    size.Replace(L"  ", L" ");
    return pixels + L", " + size;
}

FolderPictureExport exportFolderPictures(EditStates files, const ReplaceableFiles &replaceable)
{
    FolderPictureExport result;
    std::set<XStr> done;
    for (const ZKTEditTagsIntermediate &file : files) {
        const XStr folder = GetParentFolder(file.url);
        const QXArtworkElem *const cover = findCover(file.artwork);
        // A file without a cover is skipped before its folder is marked as done, so that the next
        // file there can still supply one.
        if (!cover || !done.insert(folder).second)
            continue;
        const XStr path = FindFileInAnyCase(folder + PictureName);
        const std::optional<XMem> jpeg = cover->contentAsJPEG();
        XMem existing;
        if (!jpeg) {
            // This also fills the bytes that describe the existing picture below.
            result.failures.Add(path + L"\n The picture could not be converted to JPEG.");
        } else if (XFile::LoadExistingFile(path, existing) && existing == *jpeg) {
            continue;
        } else if (!writePicture(*jpeg, path, replaceable)) {
            // Must be read first, since the calls below may change errno.
            const bool isOther = errno == EEXIST;
            const XStr reason = GetLastErrorText();
            if (isOther) {
                result.replaceable.Add(path);
                result.others.Add(path + L"\n " + describePicture(existing) + L". The new one: " +
                                  describePicture(*jpeg));
            } else {
                result.failures.Add(path + L"\n " + reason);
            }
        }
    }
    return result;
}

bool resizePictures(EditStates files, int pixels, int kilobytes)
{
    bool isAnyChanged = false;
    ArtworkList original, resized;   // of the previous file, which often has the same pictures
    for (ZKTEditTagsIntermediate &file : files) {
        // Compares with the pictures before resizing, since the next file still has those.
        if (file.artwork != original) {
            resized = original = file.artwork;
            // The |= resizes each picture, even after one has changed; a || would skip the rest.
            for (QXArtworkElem &picture : resized)
                isAnyChanged |= picture.resizeToFitInPixels(pixels, kilobytes);
        }
        file.artwork = resized;
    }
    return isAnyChanged;
}
