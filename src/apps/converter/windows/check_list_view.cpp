/*
 * Shows a list with check boxes and changes the checks of many rows in one step. The Space key and
 * the commands of the context menu all end in setChecks(), which is given a rule: from whether a
 * row is selected and whether it is checked, the rule tells its new state. The selection itself
 * stays as it is.
 */
#include "apps/converter/windows/check_list_view.h"

#include "apps/converter/windows/commands.h"
#include "ui/toolkit/menu_items.h"
#include "ui/toolkit/theme.h"

#include <QContextMenuEvent>
#include <QHeaderView>

CheckListView::CheckListView(const char *name, const QString &accessibleName, CheckListModel &model,
                             SelectionCommands commands)
    : ZKTTableView(name, accessibleName), model_(model), commands_(commands)
{
    setModel(&model);
    setSelectionMode(ExtendedSelection);
    // With a single column, that one fills the width and needs no header. Otherwise the first
    // column gets a small fixed width.
    if (model.columnCount() == 1) {
        horizontalHeader()->hide();
        setStretchColumn(0);
    } else {
        horizontalHeader()->setSectionResizeMode(0, QHeaderView::Fixed);
        setColumnWidth(0, scaled(36));
    }
}

void CheckListView::setChecks(Scope scope, const std::function<bool(bool, bool)> &newState)
{
    // The rows must be in ascending order, because stateOf looks them up with a binary search.
    const QList<int> selected = selectedRows();
    const std::function<bool(int)> stateOf = [&](int row) {
        return newState(std::ranges::binary_search(selected, row), model_.isChecked(row));
    };
    // Selecting all rows counts as a command for the whole list. A list with one row is left out,
    // since there a selected row says nothing about the others.
    const bool allAreSelected = selected.size() > 1 && selected.size() == model_.rowCount();
    if (scope == Scope::WholeList || allAreSelected)
        model_.setAllCheckStates(stateOf);
    else
        model_.setCheckStates(stateOf);
}

void CheckListView::toggleSelectedRows()
{
    if (const QList<int> rows = selectedRows(); !rows.isEmpty())
        setChecks(Scope::SelectedRows,
                  [&, first = model_.isChecked(rows.first())](bool isSelected, bool isChecked) {
                      return isSelected ? !(spaceFlipsEachRow ? isChecked : first) : isChecked;
                  });
}

void CheckListView::keyPressEvent(QKeyEvent *event)
{
    if (event->key() != Qt::Key_Space || event->modifiers() != Qt::NoModifier)
        return ZKTTableView::keyPressEvent(event);
    // A table can have a current row without a selected one. Selecting it first lets Space work at
    // once.
    if (selectedRows().isEmpty())   // the table has just received the focus
        selectRow(currentIndex().row());
    toggleSelectedRows();
}

void CheckListView::addCheckCommands(QMenu *menu)
{
    const qsizetype selected = selectedRows().size();
    const bool hasRows = model_.rowCount() > 0;
    // The rules are plain function pointers, so the menu items can keep them after this function
    // has returned. The lambdas below must not capture anything.
    const auto add = [&](const char *iconName, const char *text, bool enabled, Scope scope,
                         bool (*newState)(bool, bool)) {
        addCommand(menu, iconName, text, enabled, this,
                   [this, scope, newState] { setChecks(scope, newState); });
    };
    if (commands_ == SelectionCommands::CheckAndUncheck) {
        add("check2-square", "Check Selected", selected > 0, Scope::SelectedRows,
            [](bool isSelected, bool checked) { return isSelected || checked; });
        add("square", "Uncheck Selected", selected > 0, Scope::SelectedRows,
            [](bool isSelected, bool checked) { return !isSelected && checked; });
    } else {
        addCommand(menu, "arrow-left-right", selected == 1 ? "Toggle Selected Item" : "Toggle Selected Items",
                   selected > 0, this, [this] { toggleSelectedRows(); });
        add("check2-square", "Check Only Selected", selected > 0, Scope::WholeList,
            [](bool isSelected, bool) { return isSelected; });
    }
    menu->addSeparator();
    add("check2-square", "Check All", hasRows, Scope::WholeList, [](bool, bool) { return true; });
    add("square", "Uncheck All", hasRows, Scope::WholeList, [](bool, bool) { return false; });
    add("arrow-left-right", "Invert Checks", hasRows, Scope::WholeList,
        [](bool, bool checked) { return !checked; });
    menu->addSeparator();
}

void CheckListView::contextMenuEvent(QContextMenuEvent *event)
{
    // An edit that is still open is finished first, so that the commands work with the entered
    // text.
    commitEdit();
    QMenu *const menu = newContextMenu(this);
    addCheckCommands(menu);
    // When the menu is opened with the keyboard, the position is not a clicked row, so the
    // selected rows are passed on.
    const bool byMouse = event->reason() == QContextMenuEvent::Mouse;
    Q_EMIT contextMenuOpening(menu, byMouse ? rowsForContextMenu(event->pos()) : selectedRows());
    menu->popup(event->globalPos());
}
