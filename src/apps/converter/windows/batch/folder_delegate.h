#pragma once

#include "ui/toolkit/item_delegate.h"

// Paints the check box of a folder. It is filled, with two ticks, if everything in the folder is included.
// Otherwise it has one tick for the folder's own files only, a dash for some subfolders, a dot for some
// files.
class FolderDelegate : public ItemDelegate
{
public:
    using ItemDelegate::ItemDelegate;
    void paint(QPainter *painter, const QStyleOptionViewItem &option,
               const QModelIndex &index) const override;
};
