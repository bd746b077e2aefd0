#pragma once

#include "core/text/text.h"
#include "ui/toolkit/options_window.h"

class QCheckBox;

// Settings for the debug log and the check for updates, and the export and import of the whole configuration.
class ZKTConfigPanelDiagnostics : public QXPanelCommit
{
    Q_OBJECT

public:
    explicit ZKTConfigPanelDiagnostics(bool canCheckForUpdates);   // true in the converter
    void panelCommit() override;

    void exportConfiguration(const XStr &archive);
    void importConfiguration(const XStr &archive);   // restarts the application

private:
    QWidget *makeConfigurationGroup();

    QCheckBox *debugLog_;
    QCheckBox *checkForUpdates_ = nullptr;
};
