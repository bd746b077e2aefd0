#pragma once

#include "artwork/artwork_elem.h"

#include <functional>

class QMimeData;
class QWidget;

// Pictures from and to files, drops and the clipboard. A picture is known by its content, never by its name.

bool kl_albumArtAvailable(const QMimeData *data);   // an image, or a file that begins like a picture
// The picture's bytes as they are where there are any, else the image as a JPEG; empty when there is neither.
XMem kl_albumArtGetData(const QMimeData *data);
// A text or link that begins with "http://", "https://" or "www." (which gets "https://"); else empty.
XStr kl_albumArtGetWebLink(const QMimeData *data);
bool offersPicture(const QMimeData *data);   // itself, or by such a link

// Regular files of a limited size only. Otherwise nothing, with the reason.
std::optional<XMem> readPictureFile(const XStr &path, XStr *reason = nullptr);

// Both open a file dialog as a sheet, and tell the user when the file cannot be read or written.
void choosePictureFile(QWidget *parent, const XStr &startFolder, std::function<void(XMem)> chosen);
void savePictureAs(QWidget *parent, const QXArtworkElem &picture, const XStr &startFolder);

void showImageLoadError(QWidget *parent);
