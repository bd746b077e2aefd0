#pragma once

#include "ui/toolkit/item_delegate.h"

// Paints the RipStatus of a track or of the whole disc.
class RipStatusDelegate : public ItemDelegate
{
public:
    using ItemDelegate::ItemDelegate;

    void paint(QPainter *painter, const QStyleOptionViewItem &option,
               const QModelIndex &index) const override;
};
