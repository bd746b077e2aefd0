#pragma once

#include "ui/toolkit/table_view.h"

#include <algorithm>

// Removes the selected row of a list with single selection, and selects the next one.
inline void removeSelectedRow(ZKTTableView &table)
{
    table.commitEdit();
    QAbstractItemModel &model = *table.model();
    const int row = table.selectedRows().value(0, -1);
    if (model.removeRow(row) && model.rowCount() > 0)
        table.selectRows({std::min(row, model.rowCount() - 1)});
}
