#pragma once

#include "apps/converter/state/check_list_model.h"
#include "ui/toolkit/table_view.h"

#include <QMenu>

// A table for a CheckListModel, with commands that check or uncheck many rows at once. It handles Space
// itself, so it doesn't use the callback checkRows of the base class.
class CheckListView : public ZKTTableView
{
    Q_OBJECT

public:
    // The commands for selected rows in the context menu. The commands for all rows are always there.
    enum class SelectionCommands { CheckAndUncheck, ToggleAndCheckOnly };

    CheckListView(const char *name, const QString &accessibleName, CheckListModel &model,
                  SelectionCommands commands);

    bool spaceFlipsEachRow = false;   // otherwise all selected rows get the new state of the first one

Q_SIGNALS:
    // Connect to this signal to add commands to the menu. The rows are the selected ones, or the clicked row
    // if it is not selected.
    void contextMenuOpening(QMenu *menu, const QList<int> &rows);

protected:
    void keyPressEvent(QKeyEvent *event) override;
    void contextMenuEvent(QContextMenuEvent *event) override;

private:
    void addCheckCommands(QMenu *menu);
    enum class Scope { SelectedRows, WholeList };
    void setChecks(Scope scope, const std::function<bool(bool isSelected, bool isChecked)> &newState);
    void toggleSelectedRows();

    CheckListModel &model_;
    const SelectionCommands commands_;
};
