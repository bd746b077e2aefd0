#pragma once

#include "apps/ripper/state/drives.h"
#include "ui/toolkit/panel.h"

#include <QStringListModel>

class QPushButton;

// Lists the drives that contain a disc, and opens a main window for each.
class CDRipperMultiRip : public ZKTPanel
{
    Q_OBJECT

public:
    CDRipperMultiRip();

    QString panelName() const override { return "Multi Drive Ripping Setup"; }
    QString panelHelpURL() const override { return "ripping"; }
    QSize panelMinSize() const override { return {420, 340}; }
    QSize panelPreferredSize() const override { return {520, 380}; }

private:
    void refresh();
    void onGo();

    WatchedDrives drives_;
    QStringListModel names_;
    QPushButton *go_;
};
