/*
 * Connects a table with a pair of buttons for adding and removing rows, and removes a selection of
 * several rows. The table's key requests are routed through the buttons, so both ways run the same
 * command.
 */
#include "ui/toolkit/row_buttons.h"

#include "ui/toolkit/controls.h"
#include "ui/toolkit/layouts.h"
#include "ui/toolkit/table_view.h"

#include <algorithm>

QToolButton *addRowButtons(Group &group, ZKTTableView &table, const RowCommands &commands)
{
    QToolButton *const add = iconButton("add", commands.AddText, "plus-lg");
    QToolButton *const remove = iconButton("remove", commands.RemoveText, "dash-lg");
    remove->setEnabled(false);
    group.addButton(add);
    group.addButton(remove);
    QObject::connect(add, &QToolButton::clicked, &table, commands.Add);
    QObject::connect(remove, &QToolButton::clicked, &table, commands.Remove);
    QObject::connect(&table, &ZKTTableView::newRequested, add, &QToolButton::click);
    // click() does nothing on a disabled button, so the key has no effect while no row is
    // selected.
    QObject::connect(&table, &ZKTTableView::deleteRequested, remove, &QToolButton::click);
    QObject::connect(table.selectionModel(), &QItemSelectionModel::selectionChanged, remove,
                     [&table, remove] { remove->setEnabled(table.selectionModel()->hasSelection()); });
    return add;
}

void removeSelectedRows(ZKTTableView &table)
{
    table.commitEdit();
    const QList<int> rows = table.selectedRows();
    QAbstractItemModel &model = *table.model();
    // Goes from the last row up, so that a removal doesn't shift the rows still to be removed.
    // With rows 1 and 3 of five, 3 goes first, then 1, and row 1 of the remaining three is
    // selected.
    for (auto row = rows.rbegin(); row != rows.rend(); ++row)
        model.removeRow(*row);
    if (!rows.isEmpty() && model.rowCount() > 0)
        table.selectRows({std::min(rows.first(), model.rowCount() - 1)});
}
