#pragma once

#include "ui/toolkit/panel.h"

// Warns that the user's own folders can't be read, for example because a sandbox denies access, and then
// continues to another panel.
class QXProbePermissionsView : public ZKTPanel
{
public:
    static bool probeIfNeeded();   // returns whether the warning is needed
    explicit QXProbePermissionsView(PanelPtr panelContinueTo);

    QString panelHelpURL() const override { return "permissions"; }
    bool panelResizable() const override { return false; }
    QSize panelPreferredSize() const override { return {620, 0}; }

private:
    const PanelPtr panelContinueTo_;
};
