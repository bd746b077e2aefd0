#pragma once

#include "core/text/string_list.h"
#include "ui/toolkit/layouts.h"

class QStandardItemModel;
class QToolButton;
class ZKTTableView;

// Removes folders that are listed twice, or are inside another folder of the list. Returns whether there were
// any.
bool DedupeFolderList(XStrList &folders);

// A list of folders that the user can edit, under a heading. The owner stores the list.
class QXFolderListPanel : public Group
{
    Q_OBJECT

public:
    explicit QXFolderListPanel(const QString &title, QWidget *parent = nullptr);

    bool dropDuplicatePaths = false;   // when folders are added
    void setCanReorder(bool canReorder);

    const XStrList &folders() const { return folders_; }
    void setFolders(XStrList folders);   // without a signal
    void addFolders(const XStrList &added, size_t row = SIZE_MAX);
    void removeAt(int row);
    void removeAllFolders();

Q_SIGNALS:
    void foldersChanged();

private:
    void addButtons();
    void change(XStrList folders);
    void showContextMenu(const QPoint &position);
    void revealAt(int row);
    int selectedRow() const;
    void refreshButtons();

    XStrList folders_;
    QStandardItemModel *model_;
    ZKTTableView *table_;
    QToolButton *remove_ = nullptr;
    QAction *forgetAll_ = nullptr;
};
