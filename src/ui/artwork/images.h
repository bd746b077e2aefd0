#pragma once

#include "core/memory.h"

#include <QImage>

#include <optional>

// Convert between encoded pictures and Qt's images. These functions can be called on any thread.

// Decodes a picture, rotates it as its orientation tag says, and scales it down to fit `maximum` unless that
// is empty. Returns a null image if the data can't be decoded or the image is too large. `pixelSize` receives
// the stored size.
QImage KLLoadImageFitting(const XMem &bytes, QSize maximum = {}, QSize *pixelSize = nullptr);

// Encode an image; the result is empty on failure. Transparent images get a white background in JPEG.
XMem kl_exportJPEG(const QImage &image, int quality = 80);
XMem kl_exportPNG(const QImage &image);

// Returns the picture unchanged if it is a JPEG or PNG, otherwise converted to JPEG. Returns nothing if the
// data is no picture.
std::optional<XMem> pictureForTag(XMem bytes);
