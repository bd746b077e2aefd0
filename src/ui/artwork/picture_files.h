#pragma once

#include "artwork/artwork_elem.h"

#include <functional>

class QMimeData;
class QWidget;

// Read pictures from files, drops and the clipboard, and write them to files. Pictures are recognised by
// their content, not by their file name.

// Whether there is an image, or a file with the signature of a picture format.
bool kl_albumArtAvailable(const QMimeData *data);
// Returns the encoded picture unchanged if there is one, otherwise the image as JPEG. Empty if there is
// neither.
XMem kl_albumArtGetData(const QMimeData *data);
// Returns a text or link that begins with "http://", "https://" or "www." (to which "https://" is added), or
// an empty text.
XStr kl_albumArtGetWebLink(const QMimeData *data);
bool hasPictureOrLink(const QMimeData *data);

// Reads a regular file of a limited size. For others it returns nothing, and the reason.
std::optional<XMem> readPictureFile(const XStr &path, XStr *reason = nullptr);

// Both open a file dialog as a sheet, and show an error if the file can't be read or written. Without a start
// folder, the first begins where a picture was last chosen in this way.
void choosePictureFile(QWidget *parent, const XStr &startFolder, std::function<void(XMem)> chosen);
void savePictureAs(QWidget *parent, const QXArtworkElem &picture, const XStr &startFolder);

void showImageLoadError(QWidget *parent);
