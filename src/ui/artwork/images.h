#pragma once

#include "core/memory.h"

#include <QImage>

#include <optional>

// Between encoded pictures and Qt's images. These may be called on any thread.

// Upright, and scaled down to fit `maximum` unless that is empty. Null for bytes that do not decode or that
// claim too many pixels. `pixelSize` gets the size at which the picture is stored.
QImage KLLoadImageFitting(const XMem &bytes, QSize maximum = {}, QSize *pixelSize = nullptr);

// Empty on failure. JPEG knows no alpha: there the image lies on white.
XMem kl_exportJPEG(const QImage &image, int quality = 80);
XMem kl_exportPNG(const QImage &image);

// The bytes as they are, or as a JPEG when only Qt knows their format; nothing when they are no picture.
std::optional<XMem> pictureForTag(XMem bytes);
