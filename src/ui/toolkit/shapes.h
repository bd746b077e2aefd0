#pragma once

#include <QPainter>
#include <QPalette>

// The shapes that the style and self-painted controls are made of. An invalid colour leaves its part out.

void paintRounded(QPainter &painter, const QRectF &area, double radius, const QColor &fill,
                  const QColor &border = {}, double borderWidth = 1);
void paintFocusRing(QPainter &painter, const QRect &area, const QPalette &palette, double radius);
void paintChevron(QPainter &painter, const QRect &area, Qt::ArrowType direction, const QColor &color);
