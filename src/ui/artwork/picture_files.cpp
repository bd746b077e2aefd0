/*
 * Takes pictures from drops, the clipboard and files, and runs the dialogs that choose or save
 * one. The check of a dropped file and the reading of a file both go through openPicture, so they
 * apply the same rules on file type and size. Clipboard functions accept null data and report it
 * as nothing found. Errors from the dialogs are shown to the user, while those from a dropped file
 * just give empty data.
 */
#include "ui/artwork/picture_files.h"

#include "core/application.h"
#include "core/files/file.h"
#include "core/files/files.h"
#include "images/image_info.h"
#include "ui/artwork/images.h"
#include "ui/models/text.h"
#include "ui/models/urls.h"
#include "ui/models/window_state.h"
#include "ui/toolkit/file_dialogs.h"
#include "ui/toolkit/sheets.h"

#include <QMimeData>

#include <sys/stat.h>

constexpr int64_t MaxPictureFileSize = 100'000'000;

// Accepts only regular files, since opening a pipe or a device could block.
static bool openPicture(XFile &file, const XStr &path, XStr &reason)
{
    // The reason must be empty on entry, as it also decides the result. If stat fails, there is no
    // verdict yet: Open is tried and supplies the error text.
    struct stat status;
    if (stat(PathToOS(path).c_str(), &status) == 0 && !S_ISREG(status.st_mode))
        reason = L"It is not a regular file.";
    else if (!file.Open(path, XFile::Access::Read, XFile::Disposition::OpenExisting, XFile::Locking::None))
        reason = GetLastErrorText();
    else if (file.GetSize() > MaxPictureFileSize)
        reason = L"The file is too large.";
    return reason.IsEmpty();
}

std::optional<XMem> readPictureFile(const XStr &path, XStr *reason)
{
    XFile file;
    XStr failure;
    if (openPicture(file, path, failure)) {
        // The size is asked for again after the check in openPicture, so the clamp keeps the
        // buffer within the limit even if the file has grown meanwhile.
        XMem bytes(static_cast<size_t>(std::clamp<int64_t>(file.GetSize(), 0, MaxPictureFileSize)));
        if (file.ReadExactly(bytes.data(), bytes.size()))
            return bytes;
        failure = GetLastErrorText();
    }
    if (reason)
        *reason = failure;
    return std::nullopt;
}

// Returns the path of the first dropped file, if it has the signature of a picture format.
static XStr findPictureFile(const QMimeData *data)
{
    const XStrList locations = locationsFromMimeData(data);
    XFile file;
    XStr reason;
    // Only the first location counts. One that doesn't start with a slash is no local path and is
    // left to kl_albumArtGetWebLink.
    if (locations.IsEmpty() || !locations[0].StartsWith(L"/") || !openPicture(file, locations[0], reason))
        return {};
    // The first mebibyte is enough for the check. The buffer then shrinks to what was read, so a
    // short file isn't judged by the zeros behind it.
    XMem start(1 << 20);
    start.resize(file.Read(start.data(), start.size()));
    // Their sizes can follow later: in a JPEG after thumbnails and colour profiles, in a TIFF after the
    // image.
    const std::string_view text(reinterpret_cast<const char *>(start.data()), start.size());
    // These are the first bytes of JPEG and of both TIFF byte orders. The TIFF strings need an
    // explicit length, because a zero byte would end them after three characters, or after two for
    // the second.
    const bool isKnown = text.starts_with("\xFF\xD8") || text.starts_with(std::string_view("II*\0", 4)) ||
                         text.starts_with(std::string_view("MM\0*", 4));
    return isKnown || XImageInfo(start).Type != XImageInfo::Unknown ? locations[0] : XStr();
}

bool kl_albumArtAvailable(const QMimeData *data)
{
    // The file is checked last, as this is the only test that has to read from disk.
    return data && (data->hasImage() || data->hasFormat("image/jpeg") || data->hasFormat("image/png") ||
                    !findPictureFile(data).IsEmpty());
}

XMem kl_albumArtGetData(const QMimeData *data)
{
    if (!data)
        return {};
    // The order goes from the original to the least faithful copy: the file's own bytes, then
    // encoded clipboard data, and last an image that must be compressed again. If the file is
    // recognised but can't be read, the result is empty and the other forms aren't tried.
    if (const XStr path = findPictureFile(data); !path.IsEmpty())
        return readPictureFile(path).value_or(XMem());
    for (const char *format : {"image/png", "image/jpeg"})
        if (const QByteArray bytes = data->data(format); !bytes.isEmpty())
            return {bytes.begin(), bytes.end()};
    return data->hasImage() ? kl_exportJPEG(data->imageData().value<QImage>()) : XMem();
}

XStr kl_albumArtGetWebLink(const QMimeData *data)
{
    if (!data)
        return {};
    const QString text = data->hasUrls() ? data->urls().value(0).toString(QUrl::FullyEncoded) : data->text();
    // The first trim drops leading blank lines, so that section 0 isn't empty. The second drops
    // spaces or a carriage return at the end of that line: from "\n a \r\nb" remains "a".
    const XStr link = toX(text.trimmed().section('\n', 0, 0).trimmed());
    if (link.StartsWith(L"www.", true))
        return L"https://" + link;
    return link.StartsWith(L"http://", true) || link.StartsWith(L"https://", true) ? link : XStr();
}

bool hasPictureOrLink(const QMimeData *data)
{
    return kl_albumArtAvailable(data) || !kl_albumArtGetWebLink(data).IsEmpty();
}

// The folder of the latest picture that was chosen for no file in particular.
static const char *const PictureFolderKey = "PictureFolder";

static XStr lastPictureFolder()
{
    const XStr folder = PathFromOS(loadWindowState(PictureFolderKey).toByteArray().toStdString());
    // The remembered folder may have been deleted or unmounted since, in which case the dialog
    // starts in the pictures folder.
    return IsFolder(folder) ? folder : GetKnownFolder(KnownFolder::Pictures);
}

void choosePictureFile(QWidget *parent, const XStr &startFolder, std::function<void(XMem)> chosen)
{
    // A folder given by the caller is not saved, so it doesn't displace the remembered one.
    const bool remembersFolder = startFolder.IsEmpty();
    const FileDialogOptions options{
        "Choose Artwork",
        remembersFolder ? lastPictureFolder() : startFolder,
        {"Pictures (*.jpg *.jpeg *.png *.gif *.bmp *.webp *.tif *.tiff *.tga *.pcx *.ska *.wbmp *.ico "
         "*.JPG *.JPEG *.PNG *.GIF *.BMP *.WEBP *.TIF *.TIFF *.TGA *.PCX *.SKA *.WBMP *.ICO)",
         "All files (*)"}};
    chooseFile(parent, options, [parent, remembersFolder, chosen = std::move(chosen)](const XStr &path) {
        if (path.IsEmpty())
            return;
        // The folder is saved before the file is read, so it is remembered even if reading fails.
        if (remembersFolder)
            saveWindowState(PictureFolderKey, QByteArray::fromStdString(PathToOS(GetParentFolder(path))));
        XStr reason;
        if (std::optional<XMem> bytes = readPictureFile(path, &reason))
            chosen(std::move(*bytes));
        else
            tell(parent, "Could not read picture data.", toQ(path + L"\n" + reason));
    });
}

void savePictureAs(QWidget *parent, const QXArtworkElem &picture, const XStr &startFolder)
{
    XStr name = picture.artDescription.IsEmpty() ? XStr(L"Artwork") : picture.artDescription;
    name.Replace(L"/", L"_");   // the description comes from the file, and may contain any text
    FileDialogOptions options{"Save Artwork"};
    // With the description "Front/Back" and the extension "png", the dialog offers
    // "Front_Back.png" and the filter "Picture (*.png)". Without an extension it offers the bare
    // name and sets no filter.
    if (const XStr extension = picture.formatExtension(); !extension.IsEmpty()) {
        name += L"." + extension;
        options.defaultSuffix = toQ(extension);
        options.filters = QStringList{"Picture (*." + options.defaultSuffix + ")"};
    }
    options.start = AppendPathComponent(startFolder, name);
    // The closure holds its own copy of the picture, since the caller's may be gone when the user
    // confirms.
    chooseSaveFile(parent, options, [parent, picture](const XStr &path) {
        const XMem bytes = picture.content();
        if (path.IsEmpty() || XFile::WriteFileAtomic(path, bytes.data(), bytes.size()))
            return;
        const XStr reason = GetLastErrorText();
        tell(parent, "Could not save the picture.", toQ(path + L"\n" + reason));
    });
}

void showImageLoadError(QWidget *parent)
{
    tell(parent, "Could not load image; please make sure this file contains valid image data.");
}
