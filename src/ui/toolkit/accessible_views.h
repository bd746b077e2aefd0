#pragma once

class QTableView;

// Tells assistive programs about tables and drop-down lists in our way instead of Qt's: the children of a
// table are the cells in view, however many rows it has, and a drop-down list has a name besides its current
// item.
void installAccessibleViews();
// The current cell has changed; Qt would count it among the cells of all rows and columns.
void announceCurrentCell(QTableView *table);
