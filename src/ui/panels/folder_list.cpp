/*
 * Shows an editable list of folders. folders_ holds the real paths, and the model is rebuilt from
 * it, row for row, so a row number is valid as an index in both. Edits by the user work on a copy
 * and pass it to change, which installs it and then emits foldersChanged. Only setFolders skips
 * the signal, so the owner can load a list without storing it again.
 */
#include "ui/panels/folder_list.h"

#include "core/files/files.h"
#include "core/files/paths.h"
#include "ui/models/desktop_services.h"
#include "ui/models/main_thread.h"
#include "ui/models/reorder.h"
#include "ui/models/text.h"
#include "ui/models/urls.h"
#include "ui/toolkit/controls.h"
#include "ui/toolkit/drop_target.h"
#include "ui/toolkit/file_dialogs.h"
#include "ui/toolkit/menu_items.h"
#include "ui/toolkit/sheets.h"
#include "ui/toolkit/table_view.h"
#include "ui/toolkit/theme.h"

#include <QDropEvent>
#include <QHeaderView>
#include <QMenu>
#include <QStandardItemModel>

#include <set>

namespace
{

// Appends a "/", so that the result is a prefix only of paths inside the folder.
XStr normalised(XStr folder)
{
    // "/music" and "/music/" both become "/music/", which is a prefix of "/music/jazz/" but not of
    // "/musical/".
    ExpandTildePath(folder);
    return RemoveTrailingSlashes(folder) + L"/";
}

XStrList localPaths(const QMimeData *data)
{
    XStrList paths;
    // Locations that aren't absolute paths, such as web addresses, are left out.
    for (const XStr &location : locationsFromMimeData(data))
        if (location.StartsWith(L"/"))
            paths.Add(location);
    return paths;
}

}   // namespace

bool DedupeFolderList(XStrList &folders)
{
    // All folders are collected first, so that a parent is found even if it is listed after its
    // subfolder. For "/a/b", "/a", "/a/" the first is nested in "/a/" and the third repeats the
    // second, which leaves "/a". The first spelling of a folder is kept.
    std::set<XStr> listed, seen;
    for (const XStr &folder : folders)
        listed.insert(normalised(folder));
    XStrList kept;
    for (const XStr &folder : folders) {
        const XStr path = normalised(folder);
        // Each path starts with itself, so it has to be excluded from the comparison.
        const bool isNested = std::ranges::any_of(
            listed, [&](const XStr &other) { return other != path && path.StartsWith(other); });
        if (!isNested && seen.insert(path).second)
            kept.Add(folder);
    }
    const bool isChanged = kept.Count() != folders.Count();
    folders = std::move(kept);
    return isChanged;
}

QXFolderListPanel::QXFolderListPanel(const QString &title, QWidget *parent)
    : Group(title, 4, parent), model_(new QStandardItemModel(0, 1, this)),
      table_(new ZKTTableView("folders", title))
{
    // Must come before anything that calls refreshButtons, which uses the buttons created here.
    addButtons();
    table_->setModel(model_);
    table_->horizontalHeader()->hide();
    table_->setStretchColumn(0);
    table_->setSelectionMode(QAbstractItemView::SingleSelection);
    table_->setTextElideMode(Qt::ElideMiddle);
    table_->setEmptyMessage("folder-plus", "Drop folders here");
    table_->setMinimumHeight(scaled(4 * Metrics::rowHeight));
    table_->setContextMenuPolicy(Qt::CustomContextMenu);
    body()->addWidget(table_);

    connect(table_, &QWidget::customContextMenuRequested, this, &QXFolderListPanel::showContextMenu);
    connect(table_, &ZKTTableView::doubleClicked, this,
            [this](const QModelIndex &index) { revealAt(index.row()); });
    connect(table_, &ZKTTableView::returnPressed, this, [this] { revealAt(selectedRow()); });
    connect(table_, &ZKTTableView::deleteRequested, this, [this] { removeAt(selectedRow()); });
    // The items are moved in a vector and put back into the same number of places, so the list
    // keeps its length.
    connect(table_, &ZKTTableView::reorderRequested, this, [this](const QList<int> &rows, int destination) {
        XStrList folders = folders_;
        std::vector<XStr> items(folders.begin(), folders.end());
        moveItems(items, rows, destination);
        std::ranges::move(items, folders.begin());
        change(folders);
    });
    connect(table_->selectionModel(), &QItemSelectionModel::selectionChanged, this,
            &QXFolderListPanel::refreshButtons);

    new QXDropTarget(
        this, [](const QMimeData *data) { return !localPaths(data).IsEmpty(); },
        [this](const QMimeData *data, const QPoint &at) {
            // The position is relative to the whole panel, which is the drop target, but rows are
            // found by the table's viewport.
            const int row = table_->dropRowAt(table_->viewport()->mapFrom(this, at));
            // The paths are taken from the mime data before the background work starts, since Qt
            // keeps that data only for the duration of the drop.
            runInBackground(this, [this, paths = localPaths(data), row]() -> std::function<void()> {
                XStrList folders;
                // Existing files are refused, but paths that don't exist are accepted.
                for (const XStr &path : paths)
                    if (IsFolder(path) || !FileExists(path))   // its volume may not be mounted
                        folders.Add(path);
                // The list may have become shorter meanwhile; addFolders limits the row to its
                // end.
                return [this, folders, row] { addFolders(folders, static_cast<size_t>(row)); };
            });
        });
    refreshButtons();
}

void QXFolderListPanel::addButtons()
{
    QToolButton *add = iconButton("addFolder", "Add a folder", "plus-lg");
    connect(add, &QToolButton::clicked, this, [this] {
        chooseFolder(this, {"Add Folder"}, [this](const XStr &folder) {
            if (!folder.IsEmpty())
                addFolders({folder.c_str()});
        });
    });
    remove_ = iconButton("removeFolder", "Remove the folder from the list", "dash-lg");
    connect(remove_, &QToolButton::clicked, this, [this] { removeAt(selectedRow()); });
    auto *menu = new QMenu(this);
    forgetAll_ = menu->addAction("&Forget All Folders", this, [this] {
        askChoice(this, "Forget all folders?", {}, {"Yes", "No"}, [this](int choice) {
            if (choice == 0)
                removeAllFolders();
        });
    });
    addButton(add);
    addButton(remove_);
    addButton(menuButton("folderOptions", "More", menu));
}

void QXFolderListPanel::setCanReorder(bool canReorder)
{
    table_->setReorderable(canReorder);
}

void QXFolderListPanel::setFolders(XStrList folders)
{
    folders_ = std::move(folders);
    // Selection signals don't cover every change of the list, so the buttons are also refreshed at
    // the end.
    model_->setRowCount(static_cast<int>(folders_.Count()));
    int row = 0;
    for (const XStr &folder : folders_) {
        auto *item = new QStandardItem(toQ(HomeRelativeDisplayPath(folder)));
        item->setEditable(false);
        item->setData("folder2", IconNameRole);
        model_->setItem(row++, item);
    }
    refreshButtons();
}

void QXFolderListPanel::change(XStrList folders)
{
    // The new list is in place before the signal, so handlers can read it from folders().
    setFolders(std::move(folders));
    Q_EMIT foldersChanged();
}

void QXFolderListPanel::addFolders(const XStrList &added, size_t row)
{
    if (added.IsEmpty())
        return;
    XStrList folders = folders_;
    // The default row, SIZE_MAX, is cut to the count: in a list of 3 the first new folder gets
    // index 3, the end. Counting up keeps the order of the added folders.
    auto index = static_cast<int64_t>(std::min(row, folders.Count()));
    for (const XStr &folder : added)
        folders.InsertAt(index++, folder);
    // Runs over the whole list, so adding a parent also removes its subfolders that were listed
    // before.
    if (dropDuplicatePaths)
        DedupeFolderList(folders);
    table_->clearSelection();
    change(folders);
}

void QXFolderListPanel::removeAt(int row)
{
    // Also catches the -1 that selectedRow returns without a selection.
    if (!model_->hasIndex(row, 0))
        return;
    XStrList folders = folders_;
    folders.RemoveAt(static_cast<size_t>(row));
    change(folders);
}

void QXFolderListPanel::removeAllFolders()
{
    if (!folders_.IsEmpty())
        change({});
}

void QXFolderListPanel::revealAt(int row)
{
    // Uses the stored path, since the text in the table is shortened for display.
    if (model_->hasIndex(row, 0))
        showInFileManager(normalised(folders_[static_cast<size_t>(row)]));
}

void QXFolderListPanel::showContextMenu(const QPoint &position)
{
    // The row is fixed when the menu opens. It is -1 beside the rows, and both actions are then
    // disabled.
    const int row = table_->rowsForContextMenu(position).value(0, -1);
    QMenu *const menu = newContextMenu(this);
    menu->addAction("&Show in File Manager", this, [this, row] { revealAt(row); })->setEnabled(row >= 0);
    menu->addAction("&Remove", this, [this, row] { removeAt(row); })->setEnabled(row >= 0);
    menu->popup(table_->viewport()->mapToGlobal(position));
}

int QXFolderListPanel::selectedRow() const
{
    return table_->selectedRows().value(0, -1);
}

void QXFolderListPanel::refreshButtons()
{
    remove_->setEnabled(selectedRow() >= 0);
    forgetAll_->setEnabled(!folders_.IsEmpty());
}
