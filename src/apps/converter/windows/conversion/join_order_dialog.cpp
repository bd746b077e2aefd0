/*
 * Keeps the paths to join in a vector and shows them in a one-column table that mirrors it row by
 * row. A reorder request from the table changes the vector first, and the rows are then rewritten
 * from it. Proceeding turns the vector, in its current order, into one joined source for the
 * pre-convert dialog.
 */
#include "apps/converter/windows/conversion/join_order_dialog.h"

#include "apps/converter/windows/commands.h"
#include "apps/converter/windows/conversion/context.h"
#include "core/files/paths.h"
#include "ui/models/reorder.h"
#include "ui/models/text.h"
#include "ui/toolkit/controls.h"
#include "ui/toolkit/layouts.h"
#include "ui/toolkit/menu_items.h"
#include "ui/toolkit/panel_host.h"
#include "ui/toolkit/table_view.h"
#include "ui/toolkit/theme.h"

#include <QHeaderView>
#include <QMenu>
#include <QStandardItemModel>

// The model gets one row per path here. Reordering changes the order but not the number of paths,
// so the row count stays valid for showNames().
QXConcatenateOrderDialog::QXConcatenateOrderDialog(const XStrList &sources, PanelPtr panelReturnTo)
    : sources_(sources.begin(), sources.end()), panelReturnTo_(std::move(panelReturnTo)),
      names_(new QStandardItemModel(static_cast<int>(sources.Count()), 1, this)),
      table_(new ZKTTableView("files", "Files in the order of joining"))
{
    makeTable();
    auto *const list = new Group("Join in This Order", 4);
    list->setDetail("Drag a file to move it, or press Ctrl+Up and Ctrl+Down");
    list->body()->addWidget(table_);
    QVBoxLayout *const page = columnLayout(nullptr, Metrics::tableMargin);
    page->addWidget(list, 1);
    page->addWidget(
        noteLabel("Different audio data formats will be converted to the format of the first item."));

    auto *const footer = new Footer(Metrics::tableMargin);
    addRejectButton(footer, "back", "&Back", [this] { panelCancel(); });
    addPrimaryButton(footer, "proceed", "&Proceed", [this] { proceed(); });

    QVBoxLayout *const all = columnLayout(this, 0, 0);
    all->addLayout(page, 1);
    all->addWidget(footer);
}

void QXConcatenateOrderDialog::makeTable()
{
    showNames();
    table_->setModel(names_);
    table_->horizontalHeader()->hide();
    table_->setStretchColumn(0);
    table_->setSelectionMode(QAbstractItemView::ExtendedSelection);
    table_->setReorderable(true);
    // This has to follow setModel(), which gives the view a new selection model without a
    // selection.
    table_->selectRow(0);   // Ctrl+Down moves it
    connect(table_, &ZKTTableView::reorderRequested, this, [this](const QList<int> &rows, int destination) {
        // The paths have to move before the names are shown again, because showNames() reads them
        // by row.
        moveItems(sources_, rows, destination);
        showNames();
    });
    table_->setContextMenuPolicy(Qt::CustomContextMenu);
    connect(table_, &QWidget::customContextMenuRequested, this, [this](const QPoint &position) {
        QMenu *const menu = newContextMenu(table_);
        addRevealCommand(menu, "Reveal in File Manager", sourcesAt(table_->selectedRows()));
        // For a scroll area such as a table view, the signal's position is relative to the
        // viewport, so it is mapped from there and not from the table itself.
        menu->popup(table_->viewport()->mapToGlobal(position));
    });
}

void QXConcatenateOrderDialog::showNames()
{
    // Replaces the items of all rows. setItem() takes ownership of the new item and deletes the
    // old one, so this can be called after every move.
    for (int row = 0; row < names_->rowCount(); ++row) {
        auto *const item = new QStandardItem(toQ(GetFileName(sources_[row])));
        item->setEditable(false);
        // The parent folder's name helps to tell apart files with equal names:
        // /music/live/one.flac gets the detail "live". A trailing slash is removed first so that
        // the last path component is the folder's name.
        item->setData(toQ(GetFileName(RemoveTrailingSlashes(GetParentFolder(sources_[row])))), DetailRole);
        names_->setItem(row, item);
    }
}

XStrList QXConcatenateOrderDialog::sourcesAt(const QList<int> &rows) const
{
    // Table rows serve directly as indexes into the vector, which works because both have the same
    // order.
    XStrList paths;
    for (const int row : rows)
        paths.Add(sources_[row]);
    return paths;
}

QWidget *QXConcatenateOrderDialog::panelInitialFirstResponder()
{
    return table_;
}

void QXConcatenateOrderDialog::panelCancel()
{
    host()->panelBacktraceTo(panelReturnTo_);
}

void QXConcatenateOrderDialog::proceed()
{
    XStrList paths;
    for (const XStr &path : sources_)
        paths.Add(path);
    // This panel is passed as the invoker. shared_from_this() requires that a shared pointer
    // already owns the panel, so this must not be called from the constructor.
    QXConvertContext::preConvertFrom({QXConvertSource::joined(paths)}, host(), shared_from_this());
}
