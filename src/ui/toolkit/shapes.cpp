/*
 * Paints antialiased outlines and marks for controls, and leaves the painter's state as it was.
 */
#include "ui/toolkit/shapes.h"

#include "ui/toolkit/theme.h"

void paintRounded(QPainter &painter, const QRectF &area, double radius, const QColor &fill,
                  const QColor &border, double borderWidth)
{
    // The pen is centred on its path, so the path moves inwards by half the border to keep the
    // stroke inside the area. A border of 2 with radius 4 gives a path of radius 3, whose outer
    // edge has radius 4 again.
    const double inset = border.isValid() ? borderWidth / 2 : 0;
    painter.save();
    painter.setRenderHint(QPainter::Antialiasing);
    painter.setPen(border.isValid() ? QPen(border, borderWidth) : QPen(Qt::NoPen));
    painter.setBrush(fill.isValid() ? QBrush(fill) : QBrush());
    painter.drawRoundedRect(area.adjusted(inset, inset, -inset, -inset), radius - inset, radius - inset);
    painter.restore();
}

void paintFocusRing(QPainter &painter, const QRect &area, const QPalette &palette, double radius)
{
    paintRounded(painter, area, radius, {}, palette.color(QPalette::Active, QPalette::Highlight), 2);
}

void paintChevron(QPainter &painter, const QRect &area, Qt::ArrowType direction, const QColor &color)
{
    // Half the width of the mark, which shrinks with a small area: 6 by 20 pixels gives at most 3.
    const double reach = std::min<double>(scaled(9), std::min(area.width(), area.height())) / 2;
    const QPointF points[] = {{-reach, -reach / 2}, {0, reach / 2}, {reach, -reach / 2}};
    painter.save();
    painter.setRenderHint(QPainter::Antialiasing);
    painter.translate(QRectF(area).center());
    // The points form a chevron that points down, and positive angles turn clockwise, so 90
    // degrees makes it point left.
    painter.rotate(direction == Qt::UpArrow      ? 180
                   : direction == Qt::LeftArrow  ? 90
                   : direction == Qt::RightArrow ? 270
                                                 : 0);
    painter.setPen(QPen(color, 1.1, Qt::SolidLine, Qt::RoundCap, Qt::RoundJoin));
    painter.drawPolyline(points, std::size(points));
    painter.restore();
}
