#include "ui/tageditor/state/picture_commands.h"

#include "artwork/tag_artwork.h"
#include "core/files/file.h"
#include "core/files/files.h"
#include "core/files/paths.h"

#include <set>

static XStr picturePathOf(const ZKTEditTagsIntermediate &file)
{
    return GetParentFolder(file.url) + L"Folder.jpg";
}

bool importFolderPictures(EditStates files, const std::function<std::optional<XMem>(const XStr &)> &read)
{
    bool isAnyFound = false;
    XStr lastPath;
    std::optional<XMem> bytes;
    for (ZKTEditTagsIntermediate &file : files) {
        if (const XStr path = picturePathOf(file); path != lastPath) {
            lastPath = path;
            bytes = read(path);
        }
        if (bytes && !bytes->empty()) {
            setFrontCover(file.artwork, *bytes);
            isAnyFound = true;
        }
    }
    return isAnyFound;
}

XStrList exportFolderPictures(EditStates files)
{
    XStrList failures;
    std::set<XStr> done;
    for (const ZKTEditTagsIntermediate &file : files) {
        const XStr path = picturePathOf(file);
        const QXArtworkElem *const cover = findCover(file.artwork);
        if (!cover || !done.insert(path).second)
            continue;
        if (const std::optional<XMem> jpeg = cover->contentAsJPEG(); !jpeg) {
            failures.Add(path + L"\n The picture could not be converted to JPEG.");
        } else if (!XFile::WriteFileAtomic(path, jpeg->data(), jpeg->size())) {
            const XStr reason = GetLastErrorText();
            failures.Add(path + L"\n " + reason);
        }
    }
    return failures;
}

bool resizePictures(EditStates files, int pixels, int kilobytes)
{
    bool isAnyChanged = false;
    ArtworkList original, resized;   // of the previous file, which often has the same pictures
    for (ZKTEditTagsIntermediate &file : files) {
        if (file.artwork != original) {
            resized = original = file.artwork;
            for (QXArtworkElem &picture : resized)
                isAnyChanged |= picture.resizeToFitInPixels(pixels, kilobytes);
        }
        file.artwork = resized;
    }
    return isAnyChanged;
}
