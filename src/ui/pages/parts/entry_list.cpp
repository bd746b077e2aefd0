/*
 * Shows the owner's entries in a table, and turns clicks, keys, menu commands and drops into
 * signals without changing the entries itself. setEntries stores a copy, from which refresh
 * rebuilds the rows, taking the disabled message and the minimum number of rows into account.
 * connectTable leads the various ways to configure or remove an entry to the same signals. After
 * enableDragging, eventFilter also watches the mouse in the table's viewport, and startFileDrag
 * takes over from the table's own reordering when the pointer is far enough outside.
 */
#include "ui/pages/parts/entry_list.h"

#include "ui/models/urls.h"
#include "ui/toolkit/controls.h"
#include "ui/toolkit/drop_target.h"
#include "ui/toolkit/menu_items.h"
#include "ui/toolkit/table_view.h"
#include "ui/toolkit/theme.h"

#include <QCoreApplication>
#include <QDrag>
#include <QHeaderView>
#include <QMenu>
#include <QMimeData>
#include <QMouseEvent>
#include <QStandardItemModel>

#include <algorithm>

namespace
{

enum Column { NameColumn, SettingsColumn, RemoveColumn, ColumnCount };

constexpr int EntryHeight = 34;

QStandardItem *nameItem(const EntryList::Entry &entry)
{
    // The item is handed to the model by setItem in refresh, which then owns it and deletes it
    // when the row is replaced or removed.
    auto *const item = new QStandardItem(entry.logo, entry.name);
    item->setData(entry.detail, DetailRole);
    if (entry.isMissing)
        item->setData(static_cast<int>(Tone::Warning), ToneRole);
    item->setEditable(false);
    return item;
}

// The cell is not a widget: the table gets the icon through item roles, and clicks are recognised
// by their column in connectTable.
QStandardItem *buttonItem(const QString &command, const char *iconName)
{
    auto *const item = new QStandardItem;
    item->setData(iconName, IconNameRole);
    item->setData(static_cast<int>(Tone::Secondary), IconToneRole);
    item->setToolTip(command);
    item->setAccessibleText(command);
    item->setEditable(false);
    return item;
}

}   // namespace

EntryList::EntryList(const char *name, const QString &heading, const QString &noun,
                     const QString &emptyMessage)
    : Group(heading, 4), table_(new ZKTTableView(name, heading)),
      model_(new QStandardItemModel(0, ColumnCount, this)), add_(iconButton("add", "Add " + noun, "plus-lg")),
      remove_(iconButton("remove", "Remove " + noun, "dash-lg")), noun_(noun), emptyMessage_(emptyMessage)
{
    addButton(add_);
    addButton(remove_);
    // Has to come before connectTable, since setModel gives the table a new selection model, and
    // connectTable connects to that one.
    table_->setModel(model_);
    table_->horizontalHeader()->hide();
    table_->verticalHeader()->setDefaultSectionSize(scaled(EntryHeight));
    table_->setStretchColumn(NameColumn);
    for (const int column : {SettingsColumn, RemoveColumn})
        table_->setColumnWidth(column, scaled(32));
    table_->setMinimumHeight(scaled(2 * EntryHeight));
    // The table's size hint is ignored, so the layout decides the size, down to the minimum of two
    // rows set above.
    table_->setSizePolicy(QSizePolicy::Ignored, QSizePolicy::Ignored);
    table_->setContextMenuPolicy(Qt::CustomContextMenu);
    body()->addWidget(table_);
    connectTable();
    refresh();
}

void EntryList::connectTable()
{
    // Shared by the button and the delete request of the table. Without a selection no signal is
    // sent, so receivers get at least one row.
    const auto removeSelected = [this] {
        if (const QList<int> rows = table_->selectedRows(); !rows.isEmpty())
            Q_EMIT removeRequested(rows);
    };
    connect(add_, &QToolButton::clicked, this, &EntryList::addRequested);
    connect(remove_, &QToolButton::clicked, this, removeSelected);
    // Goes through the button, so that nothing is requested while the button is disabled.
    connect(table_, &ZKTTableView::newRequested, add_, &QToolButton::click);
    connect(table_, &ZKTTableView::deleteRequested, this, removeSelected);
    connect(table_, &ZKTTableView::returnPressed, this, [this] {
        if (const QList<int> rows = table_->selectedRows(); !rows.isEmpty())
            Q_EMIT configureRequested(rows.first());
    });
    // Limited to the name, because the first click of a double click on the settings or remove
    // cell has already sent its request.
    connect(table_, &QTableView::doubleClicked, this, [this](const QModelIndex &index) {
        if (index.column() == NameColumn)
            Q_EMIT configureRequested(index.row());
    });
    connect(table_, &QTableView::clicked, this, [this](const QModelIndex &index) {
        if (index.column() == SettingsColumn)
            Q_EMIT configureRequested(index.row());
        else if (index.column() == RemoveColumn)
            Q_EMIT removeRequested({index.row()});
    });
    connect(table_, &QWidget::customContextMenuRequested, this, &EntryList::showContextMenu);
    connect(table_->selectionModel(), &QItemSelectionModel::selectionChanged, this,
            &EntryList::updateRemoveButton);
    table_->installEventFilter(this);
}

// A row with the focus ring looks selected. Nothing else depends on the selection here, so it is.
void EntryList::updateRemoveButton()
{
    if (table_->hasFocus())
        (void)table_->rowsForKey();
    remove_->setEnabled(table_->selectionModel()->hasSelection());
}

QWidget *EntryList::plusButton() const
{
    return add_;
}

void EntryList::setEntries(const std::vector<Entry> &entries)
{
    // With another number of entries, the selected row numbers could refer to different entries.
    // If the number is the same, such as after a change of settings, the selection is kept.
    if (entries.size() != entries_.size())
        table_->clearSelection();
    entries_ = entries;
    refresh();
}

void EntryList::setDisabledMessage(const QString &message)
{
    disabledMessage_ = message;
    refresh();
}

// minRows must be at most 8, the upper limit in refresh, because std::clamp needs ordered limits.
// With 0, refresh leaves the height alone.
void EntryList::fitHeightToRows(int minRows)
{
    minRows_ = minRows;
    setSizePolicy(QSizePolicy::Preferred, QSizePolicy::Fixed);
    refresh();
}

void EntryList::refresh()
{
    const bool isUsable = disabledMessage_.isEmpty();
    // A disabled list has no rows at all, which leaves room for the message and nothing to select.
    // The entries stay stored, and return when the message is cleared.
    const int count = isUsable ? static_cast<int>(entries_.size()) : 0;
    model_->setRowCount(count);
    for (int row = 0; row < count; ++row) {
        model_->setItem(row, NameColumn, nameItem(entries_[static_cast<size_t>(row)]));
        model_->setItem(row, SettingsColumn, buttonItem("Settings", "sliders"));
        model_->setItem(row, RemoveColumn, buttonItem("Remove", "x-lg"));
    }
    table_->setEmptyMessage({}, isUsable ? emptyMessage_ : disabledMessage_);
    // more_ is null until addMoreButton is called. remove_ is left out because it depends on the
    // selection, and updateRemoveButton sets it below.
    for (QWidget *widget : std::initializer_list<QWidget *>{table_, add_, more_})
        if (widget)
            widget->setEnabled(isUsable);
    updateRemoveButton();
    // With minRows_ 3, one entry gives the height of 3 rows, 5 entries that of 5 rows, and 12
    // entries that of 8 rows, after which the table has to scroll. The frame is added at the top
    // and bottom.
    if (minRows_)
        table_->setFixedHeight(std::clamp(count, minRows_, 8) * scaled(EntryHeight) +
                               2 * table_->frameWidth());
}

void EntryList::addMoreButton(std::function<void(QMenu *)> fill)
{
    more_ = iconButton("more", "More", "three-dots");
    addButton(more_);
    connect(more_, &QToolButton::clicked, this, [this, fill = std::move(fill)] {
        // The menu is made anew for each click, so fill can adapt its actions to the current
        // state.
        auto *const menu = new QMenu(this);
        fill(menu);
        popUpMenu(menu, more_);
    });
}

void EntryList::showContextMenu(const QPoint &position)
{
    QMenu *const menu = newContextMenu(this);
    menu->addAction("&Add " + noun_ + "...", add_, &QToolButton::click);
    if (const QList<int> rows = table_->rowsForContextMenu(position); !rows.isEmpty()) {
        // Settings apply to one row: the one under the pointer if it is among the affected rows,
        // otherwise the first of them. Removal applies to all of them.
        const int row =
            rows.contains(table_->rowAt(position.y())) ? table_->rowAt(position.y()) : rows.first();
        menu->addAction("&Settings...", this, [this, row] { Q_EMIT configureRequested(row); });
        menu->addAction("&Remove", this, [this, rows] { Q_EMIT removeRequested(rows); });
        Q_EMIT contextMenuOpening(menu, row);
    }
    // popup returns before the user has chosen anything, which is why the actions above capture
    // row and rows by value.
    menu->popup(table_->viewport()->mapToGlobal(position));
}

void EntryList::enableDragging(std::function<XStrList(const QList<int> &)> writeFiles,
                               std::function<bool(const XStr &)> acceptsFile)
{
    writeFiles_ = std::move(writeFiles);
    table_->setReorderable(true);
    // One unsuitable file makes the whole drop unacceptable, and a disabled list accepts none. The
    // check for an empty list is needed because all_of is true for no paths.
    const auto accepts = [this, acceptsFile = std::move(acceptsFile)](const QMimeData *data) {
        const XStrList paths = locationsFromMimeData(data);
        return disabledMessage_.isEmpty() && !paths.IsEmpty() && std::ranges::all_of(paths, acceptsFile);
    };
    new QXDropTarget(table_->viewport(), accepts, [this](const QMimeData *data, const QPoint &at) {
        Q_EMIT filesDropped(locationsFromMimeData(data), table_->dropRowAt(at));
    });
    // Installed only here, so the mouse branches of eventFilter, and with them startFileDrag, can
    // rely on writeFiles_ having been set.
    table_->viewport()->installEventFilter(this);
}

bool EntryList::eventFilter(QObject *watched, QEvent *event)
{
    if (watched == table_) {
        if (event->type() == QEvent::FocusIn)   // the table shows the ring afterwards
            QMetaObject::invokeMethod(this, &EntryList::updateRemoveButton, Qt::QueuedConnection);
    } else if (event->type() == QEvent::MouseButtonPress) {
        // Remembers where the press began: a drag that starts on the empty area below the rows
        // must not drag files.
        isPressedOnRow_ = table_->indexAt(static_cast<QMouseEvent *>(event)->pos()).isValid();
    } else if (event->type() == QEvent::MouseMove && isPressedOnRow_) {
        const auto *const mouse = static_cast<QMouseEvent *>(event);
        const int margin = scaled(EntryHeight);
        // The pointer must be more than about a row's height outside, so that slightly
        // overshooting the edge while reordering doesn't start a file drag. Without scaling, a
        // viewport 200 high still contains y = 233, but 234 starts the drag.
        if (mouse->buttons() & Qt::LeftButton &&
            !table_->viewport()->rect().adjusted(-margin, -margin, margin, margin).contains(mouse->pos())) {
            startFileDrag();
            // The table must not see this move, as its reordering has just been cancelled.
            return true;
        }
    }
    return Group::eventFilter(watched, event);
}

// Starts dragging files when the pointer leaves the list. Inside the list, the table moves the rows.
void EntryList::startFileDrag()
{
    // Cleared first, so that further moves with the button held can't start a second drag.
    isPressedOnRow_ = false;
    table_->cancelReorder();
    const QList<int> rows = table_->selectedRows();
    QList<QUrl> urls;
    // The files are requested only now, when the drag really leaves the list, and not for every
    // reordering.
    for (const XStr &path : writeFiles_(rows))
        urls << urlFromLocation(path);
    // Also covers an empty selection, provided that writeFiles_ returns no paths for no rows.
    // rows.first() below depends on that.
    if (urls.isEmpty())
        return;
    auto *const data = new QMimeData;
    data->setUrls(urls);
    // The drag takes ownership of the data. exec returns only when the user has dropped the files
    // or given up.
    auto *const drag = new QDrag(this);
    drag->setMimeData(data);
    drag->setPixmap(entries_.at(static_cast<size_t>(rows.first())).logo.pixmap(scaled(24)));
    drag->exec(Qt::CopyAction);
}
