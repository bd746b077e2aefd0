#pragma once

class QTableView;

// Replaces Qt's accessibility interfaces for tables and drop-down lists. The children of a table are only the
// visible cells, so that large tables stay fast, and a drop-down list has a name besides its current item.
void installAccessibleViews();
// Reports a change of the current cell. Qt's own event would use an index among the cells of all rows and
// columns.
void announceCurrentCell(QTableView *table);
