/*
 * Takes the update dialog through its two ways out inside a panel host. Cancelling puts the
 * launcher panel back at once. A failed download shows an alert instead, and accepting that closes
 * the host.
 */
#include "core/application.h"
#include "support/settings_folder.h"
#include "support/windows.h"
#include "ui/panels/download_update_dialog.h"
#include "ui/toolkit/message_panels.h"
#include "ui/toolkit/panel_host.h"

TEST(DownloadUpdate, CancelReturnsToTheLastPanelAndFailuresAreReported)
{
    const SettingsFolder settings;
    SetAppFolder(L"update-test", true);
    XRegistry::SetDWORD(1, L"NoInternetForDB");   // so every attempt fails
    const PanelPtr launcher = std::make_shared<FWMessageView>("Launcher");
    // The host is deleted during the test, and QPointer turns null then, which the last check
    // waits for.
    const QPointer<ZKTPanelHostBase> host = ZKTPanelHostBase::newWindow();
    host->setCurrentPanel(launcher);

    host->setCurrentPanel(
        std::make_shared<QXDownloadUpdateDialog>(L"2.1", launcher, UpdateService{"localhost", "key"}));
    host->currentPanel()->panelCancel();
    EXPECT_EQ(host->currentPanel(), launcher);

    host->setCurrentPanel(
        std::make_shared<QXDownloadUpdateDialog>(L"2.1", launcher, UpdateService{"localhost", "key"}));
    host->resize(560, 320);
    QDialog *const alert = waitForSheet();
    EXPECT_TRUE(textsOf(alert).contains("Could not download update"));
    // Must come before the alert is accepted, as the host goes away after that.
    checkLooks(host, "download-update");
    alert->accept();
    EXPECT_TRUE(waitUntil([&] { return !host; }));
}
