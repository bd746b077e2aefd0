#pragma once

#include <QString>

#include <functional>

class Group;
class QToolButton;
class ZKTTableView;

// The buttons and the keys (Ctrl+N and Delete) that add and remove the rows of a table.
struct RowCommands {
    QString AddText, RemoveText;   // tooltips
    std::function<void()> Add, Remove;
};
// Adds the buttons to the heading of the group. The table must have its model. Returns the button that adds.
QToolButton *addRowButtons(Group &group, ZKTTableView &table, const RowCommands &commands);

void removeSelectedRows(ZKTTableView &table);   // and selects the next row
