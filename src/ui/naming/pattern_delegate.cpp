/*
 * Paints the rows of a drop-down list in one of three ways: a thin line for a separator, coloured
 * text for an item with a PatternStartRole, and the base class's painting for the rest.
 */
#include "ui/naming/pattern_delegate.h"

#include "ui/naming/pattern_colors.h"
#include "ui/toolkit/theme.h"

#include <QPainter>

// QComboBox::insertSeparator marks its items with this text.
static bool isSeparator(const QModelIndex &index)
{
    return index.data(Qt::AccessibleDescriptionRole).toString() == "separator";
}

void PatternDelegate::paint(QPainter *painter, const QStyleOptionViewItem &option,
                            const QModelIndex &index) const
{
    const QRect area = option.rect.adjusted(scaled(Metrics::gap), 0, -scaled(Metrics::gap), 0);
    const QVariant start = index.data(PatternStartRole);
    if (isSeparator(index)) {
        painter->fillRect(area.left(), area.center().y(), area.width(), 1, hairlineColor(option.palette));
    } else if (start.isValid()) {
        paintBackground(painter, option);
        // The painter is shared by the rows, and paintPattern changes its pen, so the state is
        // restored for the next one.
        painter->save();
        painter->setFont(option.font);
        paintPattern(*painter, area, index.data().toString(), start.toInt(), option.palette);
        painter->restore();
    } else {
        ItemDelegate::paint(painter, option, index);
    }
}

QSize PatternDelegate::sizeHint(const QStyleOptionViewItem &option, const QModelIndex &index) const
{
    // A separator is just high enough for its line of one pixel and a gap.
    return isSeparator(index) ? QSize(0, scaled(Metrics::gap) + 1) : ItemDelegate::sizeHint(option, index);
}
