/*
 * Paints the status cell of a track from the RipStatus that the model supplies. A status with a
 * bar is drawn as a progress bar with centred text, and otherwise its marks are laid out from left
 * to right as icons with text. paint() sets up the clipping and the font that the helpers start
 * from, and restores the painter afterwards.
 */
#include "apps/ripper/windows/tracks/status_delegate.h"

#include "apps/ripper/state/tracks/rip_status.h"
#include "apps/ripper/state/tracks/track_list_model.h"
#include "ui/toolkit/icons.h"
#include "ui/toolkit/theme.h"

#include <QPainter>
#include <QPainterPath>

namespace
{

// Two kinds share the secure icon. at() throws for a value that is not in the map, such as None,
// so callers must filter that out first, as paintMarks() does.
QIcon iconOf(RipStatus::Icon icon)
{
    using enum RipStatus::Icon;
    static const std::map<RipStatus::Icon, Status> statuses = {
        {Accurate, Status::Accurate}, {OtherPressing, Status::Secure}, {Secure, Status::Secure},
        {Warning, Status::Warning},   {Error, Status::Error},          {Insecure, Status::Insecure},
        {Unknown, Status::Unknown},   {Queued, Status::Queued}};
    return statusIcon(statuses.at(icon));
}

void paintBar(QPainter &painter, const QRect &area, const QPalette &palette, const RipStatus::Bar &bar)
{
    // Values above 100 are capped: in an area 200 wide, 45 gives 90 and 130 gives 200.
    const auto xAt = [&](int percent) { return area.width() * std::min(percent, 100) / 100; };
    QPainterPath outline;
    outline.addRoundedRect(area, scaled(5), scaled(5));
    painter.setRenderHint(QPainter::Antialiasing);
    painter.fillPath(outline, blendColors(cellBarColor(palette), palette.color(QPalette::Base), 0.3));
    painter.save();
    // The full outline is filled again through a clip, so the filled part has the same rounded
    // corners and a straight right edge. IntersectClip keeps the clip to the cell in force.
    painter.setClipRect(QRect(area.topLeft(), QSize(xAt(bar.percent), area.height())), Qt::IntersectClip);
    painter.fillPath(outline, cellBarColor(palette));
    painter.restore();
    if (bar.marker)
        painter.fillRect(area.left() + xAt(*bar.marker), area.top() + 1, 2, area.height() - 2,
                         toneColor(Tone::Bad, palette));
    if (bar.border)
        painter.strokePath(outline, toneColor(*bar.border, palette));

    QFont font = noteFont();
    font.setBold(true);
    painter.setFont(font);
    painter.setPen(toneColor(Tone::Normal, palette));
    painter.drawText(area, Qt::AlignCenter, bar.text);
}

// area is a copy whose left edge serves as the writing position. With icons of 16, a gap of 4 and
// a text 30 wide, a mark at 100 puts its text at 120 and the next mark at 158.
void paintMarks(QPainter &painter, QRect area, const QPalette &palette,
                const std::vector<RipStatus::Mark> &marks)
{
    const int iconSize = scaled(Metrics::iconSize), gap = scaled(Metrics::iconGap);
    for (const RipStatus::Mark &mark : marks) {
        const auto paintIcon = [&] {
            // A mark without an icon takes no space for one, so its text starts at the current
            // position.
            if (mark.icon == RipStatus::Icon::None)
                return;
            // QRect::center() rounds up the page for even heights, hence the 1: with top 0, height
            // 20 and an icon of 16, the icon starts at 2 and leaves 2 below.
            iconOf(mark.icon).paint(&painter, area.left(), area.center().y() + 1 - iconSize / 2, iconSize,
                                    iconSize);
            area.setLeft(area.left() + iconSize + gap);
        };
        // A count is written before its icon, any other text after it.
        if (!mark.isCount)
            paintIcon();
        painter.setPen(toneColor(mark.tone, palette));
        painter.drawText(area, Qt::AlignVCenter, mark.text);
        area.setLeft(area.left() + painter.fontMetrics().horizontalAdvance(mark.text) + gap);
        if (mark.isCount)
            paintIcon();
        // This second gap separates marks from each other more widely than an icon from its text.
        area.setLeft(area.left() + gap);
    }
}

}   // namespace

void RipStatusDelegate::paint(QPainter *painter, const QStyleOptionViewItem &option,
                              const QModelIndex &index) const
{
    paintBackground(painter, option);
    const auto status = index.data(TrackListModel::RipStatusRole).value<RipStatus>();
    const QRect area = option.rect.adjusted(scaled(12), scaled(3), -scaled(8), -scaled(3));
    painter->save();
    // The marks are neither shortened nor wrapped, so without the clip a long row of them would
    // run into the next cell.
    painter->setClipRect(option.rect, Qt::IntersectClip);
    painter->setFont(index.data(BoldRole).toBool() ? boldFont() : option.font);
    if (status.bar)
        paintBar(*painter, area, option.palette, *status.bar);
    else
        paintMarks(*painter, area, option.palette, status.marks);
    painter->restore();
}
