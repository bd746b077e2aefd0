#pragma once

#include "core/threads/threads.h"
#include "net/updates.h"
#include "ui/toolkit/panel.h"

class QProgressBar;

// Downloads the installer of a version, opens it, and quits the application. Leaving the panel cancels the
// download.
class QXDownloadUpdateDialog : public ZKTPanel
{
    Q_OBJECT

public:
    // Cancel returns to panelReturnTo.
    QXDownloadUpdateDialog(const XStr &downloadVersion, PanelPtr panelReturnTo,
                           UpdateService service = UpdateService::OfBuild());

    bool panelSizeToHost() const override { return true; }
    void panelAttachedToHost(ZKTPanelHostBase *) override;
    void panelCancel() override;
    void panelWillClose() override;

private:
    void onFinished(const XStr &error);

    XStr version_;
    PanelPtr returnTo_;
    UpdateService service_;
    QProgressBar *progress_;
    std::atomic<unsigned> percent_ = 0;
    bool isClosed_ = false;
    KL::thread download_{"GetUpdateWorker", KL::thread::Abortable | KL::thread::AbortWhenDestroyed};
};
