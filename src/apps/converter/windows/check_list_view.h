#pragma once

#include "apps/converter/state/check_list_model.h"
#include "ui/toolkit/table_view.h"

#include <QMenu>

// The table of a CheckListModel, with the commands that check many rows at once.
class CheckListView : public ZKTTableView
{
    Q_OBJECT

public:
    // What its context menu offers for the selected rows, besides the commands for all of them.
    enum class SelectionCommands { CheckAndUncheck, ToggleAndCheckOnly };

    CheckListView(const char *name, const QString &accessibleName, CheckListModel &model,
                  SelectionCommands commands);

    bool spaceFlipsEachRow = false;   // otherwise the first selected row decides for all

Q_SIGNALS:
    // For adding to the menu. The rows are the selected ones, or the one outside of them that was clicked.
    void contextMenuOpening(QMenu *menu, const QList<int> &rows);

protected:
    void keyPressEvent(QKeyEvent *event) override;
    void contextMenuEvent(QContextMenuEvent *event) override;

private:
    void addCheckCommands(QMenu *menu);
    void checkRows(const std::function<bool(bool isSelected, bool isChecked)> &newState);
    void toggleSelectedRows();

    CheckListModel &model_;
    const SelectionCommands commands_;
};
