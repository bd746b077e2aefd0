#pragma once

#include <QPainter>
#include <QPalette>

// Shapes that the style and custom controls paint. A part whose colour is invalid is not painted.

void paintRounded(QPainter &painter, const QRectF &area, double radius, const QColor &fill,
                  const QColor &border = {}, double borderWidth = 1);
void paintFocusRing(QPainter &painter, const QRect &area, const QPalette &palette, double radius);
void paintChevron(QPainter &painter, const QRect &area, Qt::ArrowType direction, const QColor &color);
