#pragma once

#include "ui/toolkit/panel.h"

class QPushButton;

// The first window of the converter. It has a tile for each tool, and accepts files and folders that are
// dropped on it.
class ZKTStartupDialog : public ZKTPanel
{
    Q_OBJECT

public:
    ZKTStartupDialog();

    bool panelIsLauncher() const override { return true; }
    bool panelResizable() const override { return false; }
    QWidget *panelInitialFirstResponder() override { return firstTile_; }
    bool panelAcceptsDrop(const XStrList &locations) const override { return !locations.IsEmpty(); }
    void panelDrop(const XStrList &locations) override;

private:
    QLayout *makeTiles();
    QWidget *makeFooter();
    void startRipper();
    void offerUpdate(const XStr &version);

    QWidget *firstTile_ = nullptr;
    QPushButton *updateLink_ = nullptr;
    XStr updateToVersion_;
};
