/*
 * Draws the folder's check box over the one that the base class has painted, because a folder has
 * more states than an ordinary check box can show. The sign is drawn in fixed units of 16 by 16,
 * and paint scales these to the space that the style reserves.
 */
#include "apps/converter/windows/batch/folder_delegate.h"

#include "apps/converter/state/batch/folder_tree_model.h"

#include <QPainter>
#include <QWidget>

// Paints into a square of 16 by 16 units.
static void paintState(QPainter &painter, FolderState state, const QPalette &palette)
{
    const QColor highlight = palette.color(QPalette::Active, QPalette::Highlight);
    const bool isFilled = state == FolderState::Recursive;
    painter.setPen(QPen(highlight, 1.5));
    painter.setBrush(isFilled ? highlight : palette.color(QPalette::Base));
    // The pen is 1.5 wide and reaches 0.75 beyond the rectangle on each side, so the frame exactly
    // fills the range from 0 to 16.
    painter.drawRoundedRect(QRectF(0.75, 0.75, 14.5, 14.5), 3.5, 3.5);

    const QColor sign = isFilled ? palette.color(QPalette::Active, QPalette::HighlightedText) : highlight;
    painter.setPen(QPen(sign, 1.7, Qt::SolidLine, Qt::RoundCap, Qt::RoundJoin));
    painter.setBrush(sign);
    if (state == FolderState::Recursive) {
        for (const double y : {6.0, 10.4})
            painter.drawPolyline(QPolygonF({{4.4, y}, {7, y + 2.2}, {11.6, y - 2.4}}));
    } else if (state == FolderState::NonRecursive) {
        painter.drawPolyline(QPolygonF({{4, 8.4}, {6.8, 11.2}, {12, 5.2}}));
    } else if (state == FolderState::SubSelected) {
        painter.drawLine(QLineF(4.8, 8, 11.2, 8));
    } else {
        painter.drawRoundedRect(QRectF(5.8, 5.8, 4.4, 4.4), 0.8, 0.8);
    }
}

void FolderDelegate::paint(QPainter *painter, const QStyleOptionViewItem &option,
                           const QModelIndex &index) const
{
    ItemDelegate::paint(painter, option, index);
    const auto state = static_cast<FolderState>(index.data(FolderTreeModel::FolderStateRole).toInt());
    // The box from the base class is already right for this state.
    if (state == FolderState::Unchecked)
        return;
    QStyleOptionViewItem cell = option;
    initStyleOption(&cell, index);
    const QRectF box =
        cell.widget->style()->subElementRect(QStyle::SE_ItemViewItemCheckIndicator, &cell, cell.widget);
    const double side = std::min(box.width(), box.height());
    painter->save();
    painter->setRenderHint(QPainter::Antialiasing);
    // Centers the largest square that fits. In a box of 20 by 18 at the origin, the side is 18,
    // the square starts at (1, 0), and one unit becomes 1.125 pixels.
    painter->translate(box.center() - QPointF(side, side) / 2);
    painter->scale(side / 16, side / 16);
    paintState(*painter, state, option.palette);
    painter->restore();
}
