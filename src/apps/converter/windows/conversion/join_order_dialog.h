#pragma once

#include "ui/toolkit/panel.h"

class QStandardItemModel;
class ZKTTableView;

// Lets the user set the order of the files to join, and then converts them as one source.
class QXConcatenateOrderDialog : public ZKTPanel
{
    Q_OBJECT

public:
    // Cancelling this dialog or the pre-convert dialog after it returns to the given panel.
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
