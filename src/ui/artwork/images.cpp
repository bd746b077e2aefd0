/*
 * Decodes picture data into images, scaled down on request, and encodes images through a memory
 * buffer. Data that Qt can't read is converted first and then decoded by a second call.
 * pictureForTag combines both directions: it tests data by decoding it, and exports as JPEG what
 * could not be converted.
 */
#include "ui/artwork/images.h"

#include "artwork/artwork_elem.h"
#include "images/image.h"
#include "images/image_bytes.h"

#include <QBuffer>
#include <QImageReader>
#include <QPainter>

QImage KLLoadImageFitting(const XMem &bytes, QSize maximum, QSize *pixelSize)
{
    // The array refers to the bytes without copying them, so they must outlive the reader.
    QByteArray data =
        QByteArray::fromRawData(reinterpret_cast<const char *>(bytes.data()), std::ssize(bytes));
    QBuffer buffer(&data);
    QImageReader reader(&buffer);
    reader.setAutoTransform(true);
    const QSize stored = reader.size();
    // JPEG and PNG data is not converted again, which keeps the recursion from going on if Qt
    // can't read the converted data.
    if (!reader.canRead() && !IsJPEGOrPNG(bytes)) {
        XMem converted = bytes;
        if (ConvertToJPEGOrPNG(converted))
            return KLLoadImageFitting(converted, maximum, pixelSize);
    }
    if (stored.isEmpty())
        return {};
    if (pixelSize)
        *pixelSize = stored;

    // Sizes here are those before rotation, so the limit is turned instead. For 4000 x 3000 stored
    // sideways, a limit of 600 x 800 becomes 800 x 600.
    if (reader.transformation() & QImageIOHandler::TransformationRotate90)
        maximum.transpose();
    QSize size = stored;
    // Only shrinks. A picture of 5000 x 2 limited to 100 x 100 would get height 0 without
    // expandedTo.
    if (!maximum.isEmpty() && stored.boundedTo(maximum) != stored)
        size = stored.scaled(maximum, Qt::KeepAspectRatio).expandedTo({1, 1});
    if (int64_t{size.width()} * size.height() > int64_t{XRaster::MaxBytes / 4})
        return {};
    if (size == stored)
        return reader.read();
    if (reader.imageFormat() == QImage::Format_Mono)   // would be scaled without its two colours
        return reader.read().convertToFormat(QImage::Format_RGB32).scaled(size);
    reader.setScaledSize(size);   // large JPEG files are scaled while decoding
    return reader.read();
}

static XMem encode(const QImage &image, const char *format, int quality)
{
    QBuffer buffer;
    if (!buffer.open(QIODevice::WriteOnly) || !image.save(&buffer, format, quality))
        return {};
    return {buffer.data().begin(), buffer.data().end()};
}

XMem kl_exportJPEG(const QImage &image, int quality)
{
    if (!image.hasAlphaChannel())
        return encode(image, "JPEG", quality);
    QImage opaque(image.size(), QImage::Format_RGB32);
    opaque.fill(Qt::white);
    QPainter(&opaque).drawImage(opaque.rect(), image);
    return encode(opaque, "JPEG", quality);
}

XMem kl_exportPNG(const QImage &image)
{
    return encode(image, "PNG", -1);
}

std::optional<XMem> pictureForTag(XMem bytes)
{
    // The small decoded image is only a test that the data is readable; the full data is returned.
    if (ConvertToJPEGOrPNG(bytes))
        return KLLoadImageFitting(bytes, {64, 64}).isNull() ? std::nullopt : std::optional(std::move(bytes));
    bytes = kl_exportJPEG(KLLoadImageFitting(bytes));
    return bytes.empty() ? std::nullopt : std::optional(std::move(bytes));
}
