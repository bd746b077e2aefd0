#pragma once

#include "apps/converter/state/batch/folder_tree_model.h"
#include "ui/toolkit/table_view.h"

// The folder tree of the batch converter. Its check boxes have five states.
class FolderTreeView : public ZKTOutlineView
{
    Q_OBJECT

public:
    explicit FolderTreeView(FolderTreeModel &model);

    // The selected folder. Don't use the current index for this: when the tree receives the focus, Qt makes
    // the first row current without selecting it.
    QModelIndex chosenFolder() const { return selectedIndexes().value(0); }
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
    void rememberFolder() const;
    void showChosenFolder();
    void reveal(const QModelIndex &folder);
    void askForState(const QPersistentModelIndex &folder);
    bool showsChosenFolder() const;

    FolderTreeModel &model_;
    bool showedChosenFolder_ = false;      // before rows were inserted
    QPersistentModelIndex openedFolder_;   // by the user, who wants to see what is in it
};
