/*
 * Shows the folder tree and reports the chosen folder to the rest of the window. A new selection
 * refreshes that folder in the model, stores its location and emits folderChosen; a rename on the
 * path to it repeats the last two steps. At the start, the stored location goes to the model,
 * whose located signal leads to reveal. Because folders can be inserted at any time, the view also
 * notes whether the chosen folder was in sight and scrolls back to it if needed.
 */
#include "apps/converter/windows/batch/folder_tree_view.h"

#include "apps/converter/windows/batch/folder_delegate.h"
#include "apps/converter/windows/commands.h"
#include "ui/models/desktop_services.h"
#include "ui/models/window_state.h"
#include "ui/tageditor/edit_tags.h"
#include "ui/toolkit/menu_items.h"
#include "ui/toolkit/sheets.h"

#include <QContextMenuEvent>
#include <QHeaderView>
#include <QMenu>

static const char *const LocationKey = "FileSelectorLocation";

FolderTreeView::FolderTreeView(FolderTreeModel &model) : ZKTOutlineView("folders", "Folders"), model_(model)
{
    setModel(&model);
    setItemDelegate(new FolderDelegate(this));
    setSelectionMode(SingleSelection);
    setExpandsOnDoubleClick(false);   // two quick clicks on a check box must change its state twice
    viewport()->setBackgroundRole(QPalette::Window);
    connect(&model, &FolderTreeModel::located, this, &FolderTreeView::reveal);
    // Other folders may be listed later, and push the chosen one out of sight.
    connect(&model, &QAbstractItemModel::rowsAboutToBeInserted, this,
            [this] { showedChosenFolder_ = showsChosenFolder(); });
    connect(&model, &QAbstractItemModel::rowsInserted, this, [this](const QModelIndex &parent) {
        // Scrolls only if this insertion moved the folder out of sight, not if the user had
        // scrolled away before. Rows that appear in the folder opened last don't count, as the
        // user wants to look at those.
        if (showedChosenFolder_ && !showsChosenFolder() && parent != openedFolder_)
            scrollTo(chosenFolder(), PositionAtCenter);
    });
    connect(this, &QTreeView::expanded, this, [this](const QModelIndex &folder) {
        openedFolder_ = folder;
        // A folder without rows has no old list that could be out of date.
        if (model_.rowCount(folder) > 0)
            model_.refresh(folder);   // it may have changed while it was closed
    });
    connect(&model, &FolderTreeModel::renamed, this, [this](const QModelIndex &folder) {
        // The renamed folder may be the chosen one or lie above it. In both cases the stored names
        // and the path that was last emitted are no longer right.
        for (QModelIndex above = chosenFolder(); above.isValid(); above = above.parent())
            if (above == folder)
                showChosenFolder();
    });
    connect(this, &ZKTOutlineView::toggleItemCheckboxes, this, [this](const QModelIndexList &folders) {
        for (const QModelIndex &folder : folders)
            model_.cycleState(folder);
    });
    connect(&model, &FolderTreeModel::partialStateClicked, this, &FolderTreeView::askForState);
}

void FolderTreeView::showRememberedFolder()
{
    XStrList names;
    // Must mirror rememberFolder, which stores one byte string for each name on the way to the
    // folder, in the form that PathToOS gives.
    for (const QVariant &name : loadWindowState(LocationKey).toList())
        names.Add(PathFromOS(name.toByteArray().toStdString()));
    model_.locate(names);
}

void FolderTreeView::rememberFolder() const
{
    QVariantList names;
    for (const XStr &name : model_.locationOf(chosenFolder()))
        names << QByteArray::fromStdString(PathToOS(name));
    // With no folder chosen, the last stored location is kept.
    if (!names.isEmpty())
        saveWindowState(LocationKey, names);
}

void FolderTreeView::reveal(const QModelIndex &folder)
{
    for (QModelIndex above = folder; above.isValid(); above = above.parent())
        expand(above);
    // Each expansion above may have set this through the expanded signal. It is cleared because
    // the user did not open these folders, so rows inserted in them may still cause scrolling
    // back.
    openedFolder_ = QModelIndex();
    setCurrentIndex(folder);
    scrollTo(folder, PositionAtCenter);
}

bool FolderTreeView::showsChosenFolder() const
{
    // A folder that is partly visible counts as shown. If none is chosen, or it lies in a closed
    // folder, its rectangle is empty and the result is false.
    return viewport()->rect().intersects(visualRect(chosenFolder()));
}

void FolderTreeView::refreshOpenFolders(const QModelIndex &parent)
{
    for (int row = 0; row < model_.rowCount(parent); ++row) {
        const QModelIndex folder = model_.index(row, 0, parent);
        // Top folders are always refreshed, and below them only open ones, which keeps the work to
        // what can be seen. The chosen folder is included even when closed.
        if (!parent.isValid() || isExpanded(folder) || folder == chosenFolder()) {
            model_.refresh(folder);
            refreshOpenFolders(folder);
        }
    }
}

void FolderTreeView::selectionChanged(const QItemSelection &selected, const QItemSelection &deselected)
{
    ZKTOutlineView::selectionChanged(selected, deselected);
    if (selected.isEmpty() && deselected.isEmpty())   // only the row number has changed
        return;
    // The folder is brought up to date first, so that receivers of folderChosen don't start from
    // an old state.
    model_.refresh(chosenFolder());
    showChosenFolder();
}

void FolderTreeView::showChosenFolder()
{
    rememberFolder();
    Q_EMIT folderChosen(model_.pathOf(chosenFolder()));
}

// A single click must not lose what was chosen one by one.
void FolderTreeView::askForState(const QPersistentModelIndex &folder)
{
    askChoice(this, QString("Check or uncheck everything in \"%1\"?").arg(folder.data().toString()),
              "This replaces what you have chosen in it.", {"Check All", "Uncheck All", "Cancel"},
              [this, folder](int choice) {
                  // The number is the place of the button: 0 checks all, 1 unchecks all, and 2 is
                  // Cancel, which changes nothing. The index is persistent because rows may move
                  // while the question is open.
                  if (choice < 2)
                      model_.setState(folder, choice == 0 ? FolderState::Recursive : FolderState::Unchecked);
              });
}

void FolderTreeView::mousePressEvent(QMouseEvent *event)
{
    const QPersistentModelIndex before = chosenFolder();
    ZKTOutlineView::mousePressEvent(event);
    // A click that chooses another folder also opens it. A click on the folder that is already
    // chosen doesn't, or it could not be kept closed with the mouse.
    if (chosenFolder() != before)
        expand(chosenFolder());
}

void FolderTreeView::contextMenuEvent(QContextMenuEvent *event)
{
    // The menu key has no useful mouse position, so the current folder is used. A click on empty
    // space gives an invalid index, which disables the commands for a single folder.
    const QPersistentModelIndex folder =
        event->reason() == QContextMenuEvent::Mouse ? indexAt(event->pos()) : currentIndex();
    const XStr path = model_.pathOf(folder);
    QMenu *const menu = newContextMenu(this);
    // The command keeps its own copies of the folder and state, as it runs after this method has
    // returned. The persistent index follows the folder if rows are inserted meanwhile.
    const auto addState = [&](const char *iconName, const char *text, FolderState state) {
        addCommand(menu, iconName, text, folder.isValid(), this,
                   [this, folder, state] { model_.setState(folder, state); });
    };
    addState("check2-all", "Check with Subfolders", FolderState::Recursive);
    addState("check2", "Check This Folder Only", FolderState::NonRecursive);
    addState("square", "Uncheck", FolderState::Unchecked);
    // Depends on the whole model rather than on the folder under the mouse, and only emits a
    // request, leaving the unchecking to the receiver.
    addCommand(menu, "x-square", "Uncheck All Folders", model_.hasCheckedItems(), this,
               [this] { Q_EMIT uncheckAllRequested(); });
    menu->addSeparator();
    addCommand(menu, "folder2-open", "Show in File Manager", !path.IsEmpty(), this,
               [path] { openDocument(path); });
    addCommand(menu, "tags", "Edit Tags", !path.IsEmpty(), this,
               [path] { ZKTEditTags::beginWithFiles({path.c_str()}); });
    menu->popup(event->globalPos());
}
