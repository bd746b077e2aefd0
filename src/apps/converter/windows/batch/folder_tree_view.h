#pragma once

#include "apps/converter/state/batch/folder_tree_model.h"
#include "ui/toolkit/table_view.h"

// The batch converter's folders, with check boxes of five states.
class FolderTreeView : public ZKTOutlineView
{
    Q_OBJECT

public:
    explicit FolderTreeView(FolderTreeModel &model);

    // The selected one. The current index is not: Qt gives the first row that role along with the focus.
    QModelIndex chosenFolder() const { return selectedIndexes().value(0); }
    void rememberFolder() const;
    void showRememberedFolder();
    void refreshOpenFolders(const QModelIndex &parent = {});

Q_SIGNALS:
    void folderChosen(const XStr &path);   // empty: none
    void uncheckAllRequested();

protected:
    void selectionChanged(const QItemSelection &selected, const QItemSelection &deselected) override;
    void mousePressEvent(QMouseEvent *event) override;
    void contextMenuEvent(QContextMenuEvent *event) override;

private:
    void reveal(const QModelIndex &folder);

    FolderTreeModel &model_;
};
