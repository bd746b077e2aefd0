#include "ui/artwork/images.h"

#include "artwork/artwork_elem.h"
#include "images/image.h"

#include <QBuffer>
#include <QImageReader>
#include <QPainter>

QImage KLLoadImageFitting(const XMem &bytes, QSize maximum, QSize *pixelSize)
{
    QByteArray data =
        QByteArray::fromRawData(reinterpret_cast<const char *>(bytes.data()), std::ssize(bytes));
    QBuffer buffer(&data);
    QImageReader reader(&buffer);
    reader.setAutoTransform(true);
    const QSize stored = reader.size();
    if (stored.isEmpty() || int64_t{stored.width()} * stored.height() > int64_t{XRaster::MaxBytes / 4})
        return {};
    if (pixelSize)
        *pixelSize = stored;

    if (reader.transformation() & QImageIOHandler::TransformationRotate90)
        maximum.transpose();
    if (!maximum.isEmpty() && stored.boundedTo(maximum) != stored)
        reader.setScaledSize(stored.scaled(maximum, Qt::KeepAspectRatio).expandedTo({1, 1}));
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
    const QImage image = KLLoadImageFitting(bytes);
    if (image.isNull())
        return std::nullopt;
    const PixelSize size = QXArtworkElem::queryImageSizeOfImage(bytes);
    if (size.width == 0 || size.height == 0)
        bytes = kl_exportJPEG(image);
    return bytes.empty() ? std::nullopt : std::optional(std::move(bytes));
}
