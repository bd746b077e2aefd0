#pragma once

#include "ui/toolkit/item_delegate.h"

// Paints patterns in items with a PatternStartRole in colour, and the separators of a drop-down list.
class PatternDelegate : public ItemDelegate
{
public:
    using ItemDelegate::ItemDelegate;

    void paint(QPainter *painter, const QStyleOptionViewItem &option,
               const QModelIndex &index) const override;
    // The tool tips of patterns are rich text, unlike those of other lists.
    bool helpEvent(QHelpEvent *event, QAbstractItemView *view, const QStyleOptionViewItem &option,
                   const QModelIndex &index) override
    {
        return QStyledItemDelegate::helpEvent(event, view, option, index);
    }
    QSize sizeHint(const QStyleOptionViewItem &option, const QModelIndex &index) const override;
};
