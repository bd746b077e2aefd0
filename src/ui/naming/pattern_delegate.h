#pragma once

#include "ui/toolkit/item_delegate.h"

// Paints patterns in items with a PatternStartRole in colour, and the separators of a drop-down list.
class PatternDelegate : public ItemDelegate
{
public:
    using ItemDelegate::ItemDelegate;

    void paint(QPainter *painter, const QStyleOptionViewItem &option,
               const QModelIndex &index) const override;
    QSize sizeHint(const QStyleOptionViewItem &option, const QModelIndex &index) const override;
};
