/*
 * Describes tables and drop-down lists to assistive technology. A factory installed in Qt creates
 * an AccessibleTable or AccessibleComboBox for a widget, and the table creates an AccessibleCell
 * when one is asked for. Child numbers count only the cells in view, while the table interface
 * uses row numbers of the model; in both, columns are counted as shown. The table keeps the ids of
 * its cells in a cache, which it empties when positions may have changed and when it is destroyed.
 */
#include "ui/toolkit/accessible_views.h"

#include "ui/toolkit/table_view.h"

#include <QAccessibleWidget>
#include <QComboBox>
#include <QHeaderView>
#include <QLineEdit>

#include <map>

namespace
{

// One cell, created by AccessibleTable::cell and registered with QAccessible, which owns it from
// then on. It holds no content, but asks the view and the model each time.
class AccessibleCell : public QAccessibleInterface,
                       public QAccessibleTableCellInterface,
                       public QAccessibleActionInterface
{
public:
    AccessibleCell(QTableView *view, const QModelIndex &index) : view_(view), index_(index) {}

    const QPersistentModelIndex &index() const { return index_; }

    // A client can still hold the interface after the view was destroyed or the row removed. The
    // guarded pointer and the persistent index make both cases detectable.
    bool isValid() const override { return view_ && index_.isValid(); }
    // A cell has no QObject, so events about it must be created from its interface.
    QObject *object() const override { return nullptr; }
    QWindow *window() const override { return parent()->window(); }
    QAccessibleInterface *parent() const override { return QAccessible::queryAccessibleInterface(view_); }
    QAccessibleInterface *childAt(int, int) const override { return nullptr; }
    QAccessibleInterface *child(int) const override { return nullptr; }
    int childCount() const override { return 0; }
    int indexOfChild(const QAccessibleInterface *) const override { return -1; }

    QString text(QAccessible::Text kind) const override
    {
        if (kind == QAccessible::Description)
            return index_.data(Qt::AccessibleDescriptionRole).toString();
        if (kind != QAccessible::Name)
            return {};
        // The model can supply a separate text for cells whose display text is missing or says too
        // little.
        const QString accessibleText = index_.data(Qt::AccessibleTextRole).toString();
        return accessibleText.isEmpty() ? index_.data().toString() : accessibleText;
    }
    void setText(QAccessible::Text, const QString &) override {}
    QRect rect() const override
    {
        // visualRect is relative to the viewport, but accessibility clients expect screen
        // coordinates.
        const QRect area = view_->visualRect(index_);
        return {view_->viewport()->mapToGlobal(area.topLeft()), area.size()};
    }
    QAccessible::Role role() const override { return QAccessible::Cell; }
    QAccessible::State state() const override
    {
        const Qt::ItemFlags flags = index_.flags();
        const QVariant check = index_.data(Qt::CheckStateRole);
        QAccessible::State state;
        state.selectable = state.focusable = flags.testFlag(Qt::ItemIsSelectable);
        state.disabled = !flags.testFlag(Qt::ItemIsEnabled);
        state.editable = flags.testFlag(Qt::ItemIsEditable);
        state.selected = isSelected();
        state.focused = view_->hasFocus() && view_->currentIndex() == index_;
        // Without a check state the variant is invalid and toInt gives 0, which is Qt::Unchecked.
        // So such a cell is neither checkable, checked nor mixed.
        state.checkable = check.isValid();
        state.checked = check.toInt() == Qt::Checked;
        state.checkStateMixed = check.toInt() == Qt::PartiallyChecked;
        state.offscreen = !view_->viewport()->rect().intersects(view_->visualRect(index_));
        return state;
    }
    // Qt finds the table cell and action interfaces only through this method, and the casts adjust
    // the pointer to the right base class.
    void *interface_cast(QAccessible::InterfaceType type) override
    {
        if (type == QAccessible::TableCellInterface)
            return static_cast<QAccessibleTableCellInterface *>(this);
        return type == QAccessible::ActionInterface ? static_cast<QAccessibleActionInterface *>(this)
                                                    : nullptr;
    }

    bool isSelected() const override { return view_->selectionModel()->isSelected(index_); }
    QList<QAccessibleInterface *> columnHeaderCells() const override { return {}; }
    QList<QAccessibleInterface *> rowHeaderCells() const override { return {}; }
    // Defined below AccessibleTable, whose columns() it needs.
    int columnIndex() const override;
    int rowIndex() const override { return index_.row(); }
    int columnExtent() const override { return 1; }
    int rowExtent() const override { return 1; }
    QAccessibleInterface *table() const override { return parent(); }

    QStringList actionNames() const override
    {
        return state().checkable ? QStringList{toggleAction()} : QStringList();
    }
    void doAction(const QString &name) override
    {
        // An unchecked or partially checked cell becomes checked, a checked one unchecked. The
        // flag is tested again because a cell can show a check mark that the user must not change.
        if (name == toggleAction() && index_.flags().testFlag(Qt::ItemIsUserCheckable))
            view_->model()->setData(index_, state().checked ? Qt::Unchecked : Qt::Checked,
                                    Qt::CheckStateRole);
    }
    QStringList keyBindingsForAction(const QString &) const override { return {}; }

private:
    const QPointer<QTableView> view_;
    const QPersistentModelIndex index_;
};

// Has only the visible columns, in the order in which they are shown. The interfaces of cells are created on
// request, and cached until rows or columns change.
class AccessibleTable : public QAccessibleWidget, public QAccessibleTableInterface
{
public:
    explicit AccessibleTable(QTableView *view) : QAccessibleWidget(view, QAccessible::Table), view_(view) {}
    ~AccessibleTable() override { deleteCellInterfaces(); }

    // Maps shown positions to columns of the model. If the header shows the columns 2, 0, 1 and
    // column 0 is hidden, the result is 2, 1, so the shown column 1 is the model's column 1 and
    // the shown column 0 is its column 2.
    QList<int> columns() const
    {
        QList<int> shown;
        const QHeaderView *const header = view_->horizontalHeader();
        for (int position = 0; position < header->count(); ++position)
            if (!header->isSectionHidden(header->logicalIndex(position)))
                shown << header->logicalIndex(position);
        return shown;
    }
    QAccessibleInterface *cell(const QModelIndex &index) const
    {
        if (!index.isValid())
            return nullptr;
        // The key is the row and column of the model, so moving a column in the header doesn't
        // invalidate it. A new entry starts with an id of 0 and gets the real one right away.
        const auto [entry, isNew] = cells_.try_emplace({index.row(), index.column()});
        if (isNew)
            entry->second = QAccessible::registerAccessibleInterface(new AccessibleCell(view_, index));
        return QAccessible::accessibleInterface(entry->second);
    }

    int childCount() const override { return rowsInView().count * columnCount(); }
    QAccessibleInterface *child(int number) const override
    {
        const int width = columnCount();
        // Numbers run row by row from the first row in view. With 3 columns and row 10 at the top,
        // child 7 is in row 10 + 7 / 3 = 12 and column 7 % 3 = 1. indexOfChild reverses this: (12
        // - 10) * 3 + 1 = 7.
        return number < 0 || number >= childCount()
                   ? nullptr
                   : cellAt(rowsInView().first + number / width, number % width);
    }
    int indexOfChild(const QAccessibleInterface *child) const override
    {
        const auto *const cell = dynamic_cast<const AccessibleCell *>(child);
        const RowRange rows = rowsInView();
        const int row = cell ? cell->rowIndex() - rows.first : -1;
        // Something other than a cell has the row -1 here, so it gets -1 like a cell that was
        // scrolled out of view.
        return row < 0 || row >= rows.count ? -1 : row * columnCount() + cell->columnIndex();
    }
    QAccessibleInterface *childAt(int x, int y) const override
    {
        // Outside the cells indexAt returns an invalid index, for which cell returns null.
        return cell(view_->indexAt(view_->viewport()->mapFromGlobal(QPoint(x, y))));
    }
    QAccessibleInterface *focusChild() const override
    {
        // If the table itself lacks the focus, for example while an editor has it, the base class
        // looks for the focused child.
        return view_->hasFocus() ? cell(view_->currentIndex()) : QAccessibleWidget::focusChild();
    }
    void *interface_cast(QAccessible::InterfaceType type) override
    {
        return type == QAccessible::TableInterface ? static_cast<QAccessibleTableInterface *>(this)
                                                   : QAccessibleWidget::interface_cast(type);
    }

    QAccessibleInterface *caption() const override { return nullptr; }
    QAccessibleInterface *summary() const override { return nullptr; }
    // Here the row is one of the model, not counted from the top of the view. A column out of
    // range becomes -1, which gives an invalid index and so null.
    QAccessibleInterface *cellAt(int row, int column) const override
    {
        return view_->model() ? cell(view_->model()->index(row, columns().value(column, -1))) : nullptr;
    }
    int selectedCellCount() const override { return selectedRowCount() * columnCount(); }
    // Visits only the rows in view, so selecting everything in a large table doesn't create an
    // interface for each cell.
    QList<QAccessibleInterface *> selectedCells() const override
    {
        QList<QAccessibleInterface *> cells;
        const RowRange rows = rowsInView();
        for (int row = rows.first; row < rows.first + rows.count; ++row)
            for (int column = 0; isRowSelected(row) && column < columnCount(); ++column)
                cells << cellAt(row, column);
        return cells;
    }
    QString columnDescription(int column) const override
    {
        const auto text = [&](int role) {
            return view_->model()->headerData(columns().value(column, -1), Qt::Horizontal, role).toString();
        };
        const QString accessibleText = text(Qt::AccessibleTextRole);
        return accessibleText.isEmpty() ? text(Qt::DisplayRole) : accessibleText;
    }
    QString rowDescription(int) const override { return {}; }
    int selectedColumnCount() const override { return 0; }
    int selectedRowCount() const override { return static_cast<int>(selectedRows().size()); }
    int columnCount() const override { return static_cast<int>(columns().size()); }
    int rowCount() const override { return view_->model() ? view_->model()->rowCount() : 0; }
    QList<int> selectedColumns() const override { return {}; }
    // The cast relies on createAccessibleInterface, which creates this class only for a
    // ZKTTableView.
    QList<int> selectedRows() const override { return static_cast<ZKTTableView *>(view_)->selectedRows(); }
    bool isColumnSelected(int) const override { return false; }
    bool isRowSelected(int row) const override
    {
        return view_->selectionModel() && view_->selectionModel()->isRowSelected(row);
    }
    bool selectRow(int row) override { return select(row, QItemSelectionModel::Select); }
    bool selectColumn(int) override { return false; }
    bool unselectRow(int row) override { return select(row, QItemSelectionModel::Deselect); }
    bool unselectColumn(int) override { return false; }
    // Cells are cached by position, but their indexes move along with the rows. After an insertion
    // at the top, the entry for row 0 would hold the cell that is now in row 1, so the cache is
    // emptied. Changed data moves nothing, and the cells read it anew anyway.
    void modelChange(QAccessibleTableModelChangeEvent *event) override
    {
        if (event->modelChangeType() != QAccessibleTableModelChangeEvent::DataChanged)
            deleteCellInterfaces();
    }

private:
    struct RowRange {
        int first, count;
    };
    RowRange rowsInView() const
    {
        // rowAt returns -1 where there is no row. If the rows end above the bottom of the
        // viewport, the last row of the model is used: with first 0, last -1 and 3 rows, the count
        // is 2 - 0 + 1 = 3. With first 4 and last 9 it is 6.
        const int first = view_->rowAt(0), last = view_->rowAt(view_->viewport()->height() - 1);
        return first < 0 ? RowRange{0, 0} : RowRange{first, (last < 0 ? rowCount() - 1 : last) - first + 1};
    }
    // Rows extends the change to the whole row. No Clear flag is passed, so the selection of other
    // rows stays. Returns false for a row that doesn't exist.
    bool select(int row, QItemSelectionModel::SelectionFlags how)
    {
        const QModelIndex index = view_->model() ? view_->model()->index(row, 0) : QModelIndex();
        if (index.isValid())
            view_->selectionModel()->select(index, how | QItemSelectionModel::Rows);
        return index.isValid();
    }
    void deleteCellInterfaces()
    {
        // The cache is emptied before the first deletion, so no lookup in the meantime can find
        // the id of a deleted interface.
        for (const auto &[position, id] : std::exchange(cells_, {}))
            QAccessible::deleteAccessibleInterface(id);
    }

    QTableView *const view_;
    // Mutable because the const queries of the accessibility interface fill it.
    mutable std::map<std::pair<int, int>, QAccessible::Id> cells_;
};

// Returns the position among the shown columns, or -1 if the column is hidden. It must match the
// numbering of cellAt and child.
int AccessibleCell::columnIndex() const
{
    return static_cast<int>(static_cast<AccessibleTable *>(parent())->columns().indexOf(index_.column()));
}

// Qt uses the current item as the name, and finds a label only if it is next to the list.
class AccessibleComboBox : public QAccessibleWidget
{
public:
    explicit AccessibleComboBox(QComboBox *box) : QAccessibleWidget(box, QAccessible::ComboBox), box_(box) {}

    QString text(QAccessible::Text kind) const override
    {
        if (kind == QAccessible::Value)
            return box_->currentText();
        // With the accessible name "Genre" and the item "Rock", the name is "Genre: Rock". Without
        // an accessible name it is just the item.
        if (kind == QAccessible::Name && !box_->accessibleName().isEmpty())
            return box_->accessibleName() + ": " + box_->currentText();
        return kind == QAccessible::Name ? box_->currentText() : QAccessibleWidget::text(kind);
    }
    // Omits the label, since the name already contains its text.
    QList<QPair<QAccessibleInterface *, QAccessible::Relation>>
    relations(QAccessible::Relation match) const override
    {
        return QAccessibleWidget::relations(match & ~QAccessible::Relation(QAccessible::Label));
    }
    QAccessible::State state() const override
    {
        QAccessible::State state = QAccessibleWidget::state();
        state.expandable = state.hasPopup = true;
        state.editable = box_->isEditable();
        return state;
    }
    QStringList actionNames() const override { return {showMenuAction(), pressAction()}; }
    // Both actions open the list, and unknown names are ignored.
    void doAction(const QString &name) override
    {
        if (box_->isEnabled() && actionNames().contains(name))
            box_->showPopup();
    }

private:
    QComboBox *const box_;
};

// Qt calls this with the name of the object's class and then those of its base classes, so derived
// classes are covered too. Null lets Qt go on searching.
QAccessibleInterface *createAccessibleInterface(const QString &className, QObject *object)
{
    if (className == "ZKTTableView")
        return new AccessibleTable(static_cast<QTableView *>(object));
    return className == "QComboBox" ? new AccessibleComboBox(static_cast<QComboBox *>(object)) : nullptr;
}

}   // namespace

// Qt caches the interface of each object, so this affects only those created afterwards.
void installAccessibleViews()
{
    QAccessible::installFactory(createAccessibleInterface);
}

void announceCurrentCell(QTableView *table)
{
    // Without assistive technology no interfaces need to be created, and a table without the focus
    // must not report that one of its cells has it.
    if (!QAccessible::isActive() || !table->hasFocus())
        return;
    // The cast requires a ZKTTableView, since other tables don't get an AccessibleTable from the
    // factory.
    auto *const accessible = static_cast<AccessibleTable *>(QAccessible::queryAccessibleInterface(table));
    // Without a current cell the index is invalid, cell returns null and nothing is reported.
    if (QAccessibleInterface *const cell = accessible->cell(table->currentIndex())) {
        QAccessibleEvent event(cell, QAccessible::Focus);
        QAccessible::updateAccessibility(&event);
    }
}
