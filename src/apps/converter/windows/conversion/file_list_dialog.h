#pragma once

#include "apps/converter/state/conversion/rename_list_model.h"
#include "ui/toolkit/panel.h"

class CheckListView;
class Label;
class QMenu;

// Lists the sources of a conversion. The user can leave out files and change their destinations.
class ZKTFileListDialog : public ZKTPanel
{
    Q_OBJECT

public:
    ZKTFileListDialog(ConversionSetup &setup, PanelPtr owner);   // owner: the panel to return to

    QString panelName() const override { return "List & Rename Files"; }
    QString panelHelpURL() const override { return "converting"; }
    QString panelSizeClass() const override { return "Converter File List"; }
    QSize panelMinSize() const override { return {560, 260}; }
    QSize panelPreferredSize() const override { return {1040, 600}; }
    QWidget *panelInitialFirstResponder() override;
    void panelCancel() override;

private:
    void setColumnWidths();
    void addCommands(QMenu *menu, const QList<int> &rows);
    void refreshTotals();

    const PanelPtr owner_;
    RenameListModel model_;
    CheckListView *table_;
    Label *count_;
    Label *estimatedTotal_;
};
