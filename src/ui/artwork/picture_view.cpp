/*
 * Paints an image centred in an area and cut to rounded corners, or a placeholder icon if there is
 * none. PicturePainter is no widget, so that other widgets can draw with it, and PictureView is a
 * plain widget around one. areaIn gives the same rectangle that paint uses, which lets callers
 * convert positions.
 */
#include "ui/artwork/picture_view.h"

#include "ui/toolkit/icons.h"
#include "ui/toolkit/theme.h"

#include <QPainter>
#include <QStyle>

static QRect centered(QSize size, const QRect &area)
{
    return QStyle::alignedRect(Qt::LeftToRight, Qt::AlignCenter, size, area);
}

void PicturePainter::setImage(QImage image)
{
    image_ = std::move(image);
    // The cache is checked by size only, so a new image of equal size would otherwise show the old
    // pixels.
    scaledPixmap_ = {};
}

QRect PicturePainter::areaIn(const QRect &area) const
{
    // An image of 1000 x 500 in an area of 300 x 300 gets 300 x 150. Very narrow images keep at
    // least one pixel.
    return hasImage()
               ? centered(image_.size().scaled(area.size(), Qt::KeepAspectRatio).expandedTo({1, 1}), area)
               : area;
}

QRect PicturePainter::paint(QPainter &painter, const QRect &area, const QPalette &palette)
{
    const QRect target = areaIn(area);
    const qreal radius = scaled(Metrics::cardRadius);
    painter.save();
    painter.setRenderHint(QPainter::Antialiasing);
    painter.setPen(Qt::NoPen);
    painter.setBrush(palette.color(QPalette::Base));
    painter.drawRoundedRect(target, radius, radius);

    if (hasImage()) {
        const qreal ratio = painter.device()->devicePixelRatio();
        // Compared in device pixels: a target of 200 x 100 at ratio 2 needs a pixmap of 400 x 200.
        if (const QSize pixels = target.size() * ratio; scaledPixmap_.size() != pixels) {
            scaledPixmap_ =
                QPixmap::fromImage(image_.scaled(pixels, Qt::IgnoreAspectRatio, Qt::SmoothTransformation));
            scaledPixmap_.setDevicePixelRatio(ratio);
        }
        // Without this, the brush would start its texture at the painter's origin and show the
        // picture shifted.
        painter.setBrushOrigin(target.topLeft());
        painter.setBrush(scaledPixmap_);
        painter.drawRoundedRect(target, radius, radius);
    } else {
        const int side = std::min(scaled(48), area.height() / 2);
        icon("disc", Tone::Disabled).paint(&painter, centered({side, side}, area));
    }

    painter.setPen(hairlineColor(palette));
    painter.setBrush(Qt::NoBrush);
    // Half a pixel inwards, the thin line falls on pixel centres and stays inside the target.
    painter.drawRoundedRect(QRectF(target).adjusted(0.5, 0.5, -0.5, -0.5), radius, radius);
    painter.restore();
    return target;
}

PictureView::PictureView(const QString &accessibleName, QWidget *parent) : QWidget(parent)
{
    setObjectName("picture");
    setAccessibleName(accessibleName);
}

void PictureView::setImage(QImage image)
{
    picture_.setImage(std::move(image));
    update();
}

void PictureView::paintEvent(QPaintEvent *)
{
    QPainter painter(this);
    picture_.paint(painter, rect(), palette());
}
