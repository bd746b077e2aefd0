/*
 * Draws a SectorRange over the width of the widget and lets the mouse change it. xOf() and
 * sectorAt() convert between sectors and pixels, and both painting and dragging rely on them. A
 * press chooses which end moves, and further moves keep to that end. The range belongs to the
 * owner, and the bar does not repaint itself after a drag: whoever receives dragged has to call
 * update().
 */
#include "apps/ripper/windows/rip_as_one/range_bar.h"

#include "ui/toolkit/theme.h"

#include <QMouseEvent>
#include <QPainter>
#include <QPainterPath>

#include <cmath>

constexpr int BarHeight = 32, MarkLength = 8;

CDRipperRipAsOneBar::CDRipperRipAsOneBar(SectorRange &range, std::vector<TrackMark> marks)
    : range_(range), marks_(std::move(marks))
{
    setObjectName("bar");
    setAccessibleName("Range on the disc");
    setCursor(Qt::SplitHCursor);
    setFixedHeight(scaled(BarHeight + 4) + fontMetrics().height());
}

// With limits 0 and 300000 and a width of 600, sector 150000 lies at 300. The subtraction is
// unsigned, so the sector must not be below lbaMin. The lower bound of 1 prevents a division by
// zero on an empty disc.
double CDRipperRipAsOneBar::xOf(uint32_t sector) const
{
    return width() * static_cast<double>(sector - range_.lbaMin) /
           std::max(range_.lbaMax - range_.lbaMin, 1u);
}

// A mark closer than 0.2 percent of the width wins, which is 2 pixels at a width of 1000.
// Otherwise the position is scaled and rounded, and positions outside the widget give the first or
// last sector.
uint32_t CDRipperRipAsOneBar::sectorAt(double x) const
{
    const auto distance = [&](const TrackMark &mark) { return std::abs(xOf(mark.startLBA) - x); };
    if (const auto nearest = std::ranges::min_element(marks_, {}, distance);
        nearest != marks_.end() && distance(*nearest) < 0.002 * width())
        return nearest->startLBA;
    const double fraction = std::clamp(x / width(), 0.0, 1.0);
    return range_.lbaMin + static_cast<uint32_t>(std::lround(fraction * (range_.lbaMax - range_.lbaMin)));
}

void CDRipperRipAsOneBar::mousePressEvent(QMouseEvent *event)
{
    const double x = event->position().x();
    // If both ends are equally near, as in an empty range, the start is moved.
    isDraggingStart_ = std::abs(x - xOf(range_.start)) <= std::abs(x - xOf(range_.end));
    // The end jumps to the pointer on the press itself, so a click without a drag works too.
    mouseMoveEvent(event);
}

void CDRipperRipAsOneBar::mouseMoveEvent(QMouseEvent *event)
{
    const uint32_t sector = sectorAt(event->position().x());
    if (isDraggingStart_)
        range_.setStart(sector);
    else
        range_.setEnd(sector);
    Q_EMIT dragged();
}

void CDRipperRipAsOneBar::paintEvent(QPaintEvent *)
{
    QPainter painter(this);
    painter.setRenderHint(QPainter::Antialiasing);
    // The half pixel puts the thin outline on pixel centres, which keeps its straight edges sharp.
    const QRectF bar(0.5, 0.5, width() - 1, scaled(BarHeight));
    QPainterPath outline;
    outline.addRoundedRect(bar, scaled(Metrics::controlRadius), scaled(Metrics::controlRadius));
    QPainterPath selection;
    selection.addRect(QRectF(QPointF(xOf(range_.start), 0), QPointF(xOf(range_.end), height())));
    painter.fillPath(outline, palette().base());
    // Intersecting with the outline gives the selection the rounded corners at the ends of the
    // bar.
    painter.fillPath(outline & selection, cellBarColor(palette()));
    painter.strokePath(outline, borderColor(palette()));

    painter.setFont(noteFont());
    painter.setPen(toneColor(Tone::Secondary, palette()));
    for (size_t i = 0; i < marks_.size(); ++i) {
        const double left = xOf(marks_[i].startLBA);
        // A track's number is centred between its mark and the next, or the right edge for the
        // last one. It is left out if that space is too narrow.
        const double right = i + 1 < marks_.size() ? xOf(marks_[i + 1].startLBA) : width();
        if (i > 0)
            painter.fillRect(QRectF(std::floor(left), 1, 1, bar.height() + scaled(MarkLength)),
                             borderColor(palette()));
        const QString number = QString::number(marks_[i].number);
        if (painter.fontMetrics().horizontalAdvance(number) <= right - left)
            painter.drawText(QRectF(QPointF(left, bar.bottom()), QPointF(right, height())), Qt::AlignCenter,
                             number);
    }

    const double grip = scaled(4);
    painter.setPen(Qt::NoPen);
    painter.setBrush(palette().highlight());
    // Clamped so that a grip at either limit is fully visible. With a width of 600 and a grip of
    // 4, the last sector gives 596 and not 598.
    for (const uint32_t sector : {range_.start, range_.end})
        painter.drawRoundedRect(
            QRectF(std::clamp(xOf(sector) - grip / 2, 0.0, width() - grip), 0, grip, bar.height() + 1),
            grip / 2, grip / 2);
}
