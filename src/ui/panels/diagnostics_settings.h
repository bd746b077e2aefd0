#pragma once

#include "core/text/text.h"
#include "ui/models/background_task.h"
#include "ui/toolkit/options_window.h"

class ConfigurationImport;
class QCheckBox;

// Settings for the debug log and the check for updates, and the export and import of the whole configuration.
class ZKTConfigPanelDiagnostics : public QXPanelCommit
{
    Q_OBJECT

public:
    explicit ZKTConfigPanelDiagnostics(bool canCheckForUpdates);   // true in the converter
    void panelCommit() override;

    void exportConfiguration(const XStr &archive);
    // Asks about commands in the settings, and restarts the application.
    void importConfiguration(const XStr &archive);

Q_SIGNALS:
    void importingChanged(bool isImporting);

private:
    QWidget *makeConfigurationGroup();
    QWidget *makeImportProgress();
    void install(const std::shared_ptr<ConfigurationImport> &import);

    QCheckBox *debugLog_;
    QCheckBox *checkForUpdates_ = nullptr;
    BackgroundTask reading_;
};
