#pragma once

#include "ui/toolkit/item_delegate.h"

// Paints the check box of a folder: two ticks if subfolders are included, one tick for its own files only, a
// dash for some subfolders, a dot for some files.
class FolderDelegate : public ItemDelegate
{
public:
    using ItemDelegate::ItemDelegate;
    void paint(QPainter *painter, const QStyleOptionViewItem &option,
               const QModelIndex &index) const override;
};
