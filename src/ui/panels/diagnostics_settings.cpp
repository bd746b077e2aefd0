/*
 * Edits the debug log and update settings, which are stored on commit, and exports or imports the
 * whole configuration, which happens at once. An import passes through several stages:
 * importConfiguration reads the archive in the background, the user is asked about the commands in
 * it, install swaps the folders, and the process restarts. The importingChanged signal ties the
 * widgets to the reading stage, showing the progress and disabling the import button.
 */
#include "ui/panels/diagnostics_settings.h"

#include "core/debug_log.h"
#include "core/process/executable.h"
#include "core/settings/configuration_archive.h"
#include "core/settings/settings.h"
#include "platform/folders.h"
#include "ui/models/main_thread.h"
#include "ui/models/text.h"
#include "ui/pages/command_question.h"
#include "ui/pages/tables/contained_commands.h"
#include "ui/toolkit/application.h"
#include "ui/toolkit/controls.h"
#include "ui/toolkit/file_dialogs.h"
#include "ui/toolkit/layouts.h"
#include "ui/toolkit/panel_host.h"
#include "ui/toolkit/theme.h"

#include <QCheckBox>
#include <QCoreApplication>
#include <QProcess>
#include <QProgressBar>

#include <cstdlib>

static FileDialogOptions archiveDialogOptions(const QString &title, const XStr &name = {})
{
    // Without a name, as for an import, the path is just the folder.
    return {title,
            PathFromOS(FindUserFolder(UserFolder::Documents)) + name,
            {"Vellumsong configuration (*.vlmMacExport)"},
            "vlmMacExport"};
}

// Open windows still hold the old settings, and would store them when they are used or closed. The messages
// therefore block all windows, and the process exits without closing them.
static void restartWithImportedSettings()
{
    tell(nullptr, "Configuration has been imported.\nVellumsong will now restart.", {}, [] {
        // std::_Exit runs no destructors or exit handlers, so nothing in this process can write
        // old settings over the imported ones. It is called only if the new process has started;
        // otherwise the user is told first.
        if (QProcess::startDetached(toQ(GetExecutablePath()), {}))
            std::_Exit(0);
        tell(nullptr, "Please start Vellumsong again.", {}, [] { std::_Exit(0); });
    });
}

ZKTConfigPanelDiagnostics::ZKTConfigPanelDiagnostics(bool canCheckForUpdates)
    : debugLog_(checkBox("converterDebug", "Write a &debug log of conversions"))
{
    QVBoxLayout *layout = columnLayout(this, 0, Metrics::groupGap);
    auto *log = new Group("Debug Log");
    debugLog_->setChecked(IsDebugLogEnabled());
    log->body()->addWidget(debugLog_);
    log->body()->addWidget(noteLabel("Into the Documents folder, until the application quits."));
    layout->addWidget(log);

    // Without this group checkForUpdates_ stays null, and panelCommit leaves the stored setting
    // alone.
    if (canCheckForUpdates) {
        checkForUpdates_ = checkBox("checkForUpdates", "Check for &updates");
        // The stored value is the opposite of the check box: 0 means that updates are checked for.
        checkForUpdates_->setChecked(XRegistry::GetDWORD(L"NoCheckUpdates") == 0);
        auto *updates = new Group("Updates");
        updates->body()->addWidget(checkForUpdates_);
        layout->addWidget(updates);
    }
    layout->addWidget(makeConfigurationGroup());
    layout->addStretch(1);
}

QWidget *ZKTConfigPanelDiagnostics::makeConfigurationGroup()
{
    QPushButton *save = pushButton("exportConfiguration", "&Export Configuration...");
    connect(save, &QPushButton::clicked, this, [this] {
        chooseSaveFile(this,
                       archiveDialogOptions("Export Configuration", L"Vellumsong Configuration.vlmMacExport"),
                       [this](const XStr &archive) {
                           if (!archive.IsEmpty())
                               exportConfiguration(archive);
                       });
    });
    QPushButton *load = pushButton("importConfiguration", "&Import Configuration...");
    connect(load, &QPushButton::clicked, this, [this] {
        chooseFile(this, archiveDialogOptions("Import Configuration"), [this](const XStr &archive) {
            if (!archive.IsEmpty())
                importConfiguration(archive);
        });
    });

    auto *group = new Group("Configuration");
    group->body()->addWidget(
        noteLabel("All settings, profiles and lists in one file, as a backup or for another computer. "
                  "Importing replaces the present ones and restarts the application."));
    QHBoxLayout *row = rowLayout();
    group->body()->addLayout(row);
    row->addWidget(save);
    row->addWidget(load);
    row->addStretch();
    row->addWidget(makeImportProgress());
    // Keeps a second import from starting while an archive is being read.
    connect(this, &ZKTConfigPanelDiagnostics::importingChanged, load, &QWidget::setDisabled);
    return group;
}

QWidget *ZKTConfigPanelDiagnostics::makeImportProgress()
{
    auto *progress = new QWidget;
    QHBoxLayout *row = rowLayout(progress);
    QProgressBar *bar = progressBar("importProgress", "Reading the configuration");
    // An equal minimum and maximum make Qt show a busy indicator, as the duration is unknown.
    bar->setRange(0, 0);
    bar->setFixedWidth(scaled(120));
    row->addWidget(bar);
    QPushButton *cancel = pushButton("cancelImport", "Cancel");
    row->addWidget(cancel);
    connect(cancel, &QPushButton::clicked, this, [this] {
        // The signal is otherwise emitted by the function that the task posts at its end, so
        // cancelling has to emit it here to hide the progress and enable the import button again.
        reading_.cancel();
        Q_EMIT importingChanged(false);
    });
    progress->hide();
    connect(this, &ZKTConfigPanelDiagnostics::importingChanged, progress, &QWidget::setVisible);
    return progress;
}

void ZKTConfigPanelDiagnostics::panelCommit()
{
    SetDebugLogEnabled(debugLog_->isChecked());
    if (checkForUpdates_)
        XRegistry::SetDWORD(!checkForUpdates_->isChecked(), L"NoCheckUpdates");
}

// Commits the changes in this window first, so that they are exported too: the window has no button to apply
// them.
void ZKTConfigPanelDiagnostics::exportConfiguration(const XStr &archive)
{
    // The cast gives null if the panel is in another kind of window, and the export then goes
    // ahead without a commit. If validation or the commit fails, nothing is exported.
    if (auto *const options = qobject_cast<OptionsWindow *>(window());
        options && !(options->validate() && options->commit()))
        return;
    // The export is tied to the application, not to this panel, so it continues if the window
    // closes. The QPointer is then null, and a failure is shown without a parent.
    runInBackground(qApp, [page = QPointer<QWidget>(this), archive] {
        return [page, failure = ExportConfiguration(archive)] {
            if (failure)
                tell(page, toQ(failure->Message), toQ(failure->Reason));
        };
    });
}

// Reads the archive in the background. Only the folders are swapped on the main thread, so that no work can
// start meanwhile.
void ZKTConfigPanelDiagnostics::importConfiguration(const XStr &archive)
{
    Q_EMIT importingChanged(true);
    reading_.start([this, archive](const BackgroundTask::Post &post) {
        // Shared, because the import has to outlive this function: it is handed on to the question
        // and then to install. If the user declines, the last copy of the callback releases it.
        const auto import = std::make_shared<ConfigurationImport>(archive);
        // The commands are gathered while the capture is built, which is still in the background.
        // Only the posted function touches widgets.
        post([this, import, commands = commandsInSettings(import->Settings())] {
            Q_EMIT importingChanged(false);
            askAboutCommands(this, "These settings run programs with every conversion. Do you trust them?",
                             commands, "Import", [this, import] { install(import); });
        });
    });
}

void ZKTConfigPanelDiagnostics::install(const std::shared_ptr<ConfigurationImport> &import)
{
    // Checked here and not when the import begins, since work can start while the archive is read
    // or the question is open.
    if (ZKTPanelHostBase::isAnyWorking())
        return tell(this, "The configuration can't be imported while work is in progress.",
                    "Importing restarts the application. Wait until all conversions and rips have ended.");
    if (!canCloseAllHosts())   // the restart would discard unsaved changes
        return;
    // After a failure the application goes on running. After success nothing may come between this
    // and the restart, because the settings in memory no longer match the folders.
    if (const std::optional<ConfigurationFailure> failure = import->Install())
        return tell(this, toQ(failure->Message), toQ(failure->Reason));
    restartWithImportedSettings();
}
