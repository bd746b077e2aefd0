#pragma once

#include "core/text/text.h"
#include "ui/toolkit/options_window.h"

class QCheckBox;

// The debug log, the check for updates, and moving the whole configuration to another machine.
class ZKTConfigPanelDiagnostics : public QXPanelCommit
{
    Q_OBJECT

public:
    explicit ZKTConfigPanelDiagnostics(bool canCheckForUpdates);   // the converter can
    void panelCommit() override;

    void exportConfiguration(const XStr &archive);
    void importConfiguration(const XStr &archive);   // restarts the application

private:
    QWidget *makeConfigurationGroup();

    QCheckBox *debugLog_;
    QCheckBox *checkForUpdates_ = nullptr;
};
