#pragma once

#include "apps/converter/state/conversion/rename_list_model.h"
#include "ui/toolkit/panel.h"

class CheckListView;
class Label;
class QMenu;

// The sources of a conversion, to be left out or given other destinations.
class ZKTFileListDialog : public ZKTPanel
{
    Q_OBJECT

public:
    ZKTFileListDialog(ConversionSetup &setup, PanelPtr owner);   // of the set-up, and the panel to return to

    QString panelName() const override { return "List & Rename Files"; }
    QString panelHelpURL() const override { return "converting"; }
    QSize panelMinSize() const override { return {300, 200}; }
    bool panelSizeToHost() const override { return true; }
    QWidget *panelInitialFirstResponder() override;
    void panelCancel() override;

private:
    void addCommands(QMenu *menu, const QList<int> &rows);
    void refreshTotals();

    const PanelPtr owner_;
    RenameListModel model_;
    CheckListView *table_;
    Label *count_;
    Label *estimatedTotal_;
};
