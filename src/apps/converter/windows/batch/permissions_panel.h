#pragma once

#include "ui/toolkit/panel.h"

// Warns, before another panel, that the user's own folders may not be read: a sandbox withholds them.
class QXProbePermissionsView : public ZKTPanel
{
public:
    static bool probeIfNeeded();   // whether to show it
    explicit QXProbePermissionsView(PanelPtr panelContinueTo);

    QString panelHelpURL() const override { return "permissions"; }
    bool panelResizable() const override { return false; }
    QSize panelPreferredSize() const override { return {620, 0}; }

private:
    const PanelPtr panelContinueTo_;
};
