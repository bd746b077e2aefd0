#pragma once

#include "ui/toolkit/panel.h"

class QStandardItemModel;
class ZKTTableView;

// Puts the files of a join into their order, and then converts them as one source.
class QXConcatenateOrderDialog : public ZKTPanel
{
    Q_OBJECT

public:
    // The panel is returned to from here, and from the pre-convert dialog.
    QXConcatenateOrderDialog(const XStrList &sources, PanelPtr panelReturnTo);

    QString panelName() const override { return "Join Files"; }
    QString panelHelpURL() const override { return "batches"; }
    QSize panelMinSize() const override { return {520, 300}; }
    bool panelSizeToHost() const override { return true; }
    QWidget *panelInitialFirstResponder() override;
    void panelCancel() override;

private:
    void makeTable();
    XStrList sourcesAt(const QList<int> &rows) const;
    void showNames();
    void proceed();

    std::vector<XStr> sources_;
    const PanelPtr panelReturnTo_;
    QStandardItemModel *names_;
    ZKTTableView *table_;
};
