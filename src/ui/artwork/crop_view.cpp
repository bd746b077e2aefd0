/*
 * Draws an image with the area outside a frame darkened, and lets the mouse and arrow keys change
 * that frame. The frame is kept in image pixels, so resizing the widget doesn't alter it. Painting
 * maps it to the widget, and imagePosition maps mouse positions back to the image. New frames go
 * through setFrame, which schedules a repaint.
 */
#include "ui/artwork/crop_view.h"

#include "ui/toolkit/table_view.h"
#include "ui/toolkit/theme.h"

#include <QKeyEvent>
#include <QMouseEvent>
#include <QPainter>
#include <QPainterPath>

CropView::CropView(const QString &accessibleName, QWidget *parent) : QWidget(parent)
{
    setObjectName("picture");
    setAccessibleName(accessibleName);
    setFocusPolicy(Qt::StrongFocus);
    setMinimumHeight(scaled(200));
}

void CropView::setImage(const QImage &image)
{
    image_ = image;
    picture_.setImage(image);
    setCursor(image.isNull() ? Qt::ArrowCursor : Qt::CrossCursor);
    setFrame(image.rect());
}

void CropView::setEmptyMessage(const QString &message)
{
    emptyMessage_ = message;
    update();
}

void CropView::setFrame(const QRect &frame)
{
    frame_ = frame;
    update();
}

void CropView::paintEvent(QPaintEvent *)
{
    QPainter painter(this);
    if (image_.isNull())
        return paintEmptyState(painter, rect(), palette(), "image", emptyMessage_);
    const QRect area = picture_.paint(painter, pictureArea(), palette());

    painter.translate(area.topLeft());
    const QTransform toWidget =
        QTransform::fromScale(double(area.width()) / image_.width(), double(area.height()) / image_.height());
    const QRectF frame = toWidget.mapRect(QRectF(frame_));
    // Both rectangles are in one path, and its default odd-even rule leaves their overlap
    // unfilled, so only the part outside the frame gets dark.
    QPainterPath unused;
    unused.addRect(QRectF(QPointF(), area.size()));
    unused.addRect(frame);
    painter.fillPath(unused, QColor(0, 0, 0, 128));
    painter.setPen(QPen(palette().highlight(), hasFocus() ? 2 : 1));
    painter.drawRect(frame);
}

QPoint CropView::imagePosition(const QPoint &position) const
{
    const QRect area = pictureArea();
    const QPoint offset = position - area.topLeft();
    // Needs an image, or the upper bounds would be -1. With 1000 pixels shown at a width of 250,
    // offset 100 gives 400, and offset 300 gives 1200, which is clamped to 999.
    return {std::clamp(offset.x() * image_.width() / area.width(), 0, image_.width() - 1),
            std::clamp(offset.y() * image_.height() / area.height(), 0, image_.height() - 1)};
}

void CropView::mousePressEvent(QMouseEvent *event)
{
    dragStart_ = event->position().toPoint();
}

void CropView::mouseMoveEvent(QMouseEvent *event)
{
    constexpr int minDistance = 8;   // a click doesn't change the frame
    const QPoint position = event->position().toPoint();
    // A drag up or to the left gives a negative size, which normalized() turns round.
    if (!image_.isNull() && (position - dragStart_).manhattanLength() > minDistance)
        setFrame(QRect(imagePosition(dragStart_), imagePosition(position)).normalized());
}

void CropView::keyPressEvent(QKeyEvent *event)
{
    // One step is a hundredth of the longer side, at least one pixel: 30 for 3000 x 2000.
    const int key = event->key(), step = std::max(1, std::max(image_.width(), image_.height()) / 100);
    const QPoint distance(key == Qt::Key_Left    ? -step
                          : key == Qt::Key_Right ? step
                                                 : 0,
                          key == Qt::Key_Up     ? -step
                          : key == Qt::Key_Down ? step
                                                : 0);
    // Other keys go to the base class, which lets the parent handle them.
    if (distance.isNull() || image_.isNull())
        return QWidget::keyPressEvent(event);
    QRect frame = frame_;
    if (event->modifiers() & Qt::ShiftModifier)
        frame.setBottomRight(frame.bottomRight() + distance);
    else
        frame.translate(distance);
    // A step that would leave the image or empty the frame is dropped whole, not shortened.
    if (frame.isValid() && image_.rect().contains(frame))
        setFrame(frame);
}
