/*
 * Runs a download on a worker thread while the panel shows its progress. The worker starts when
 * the panel is attached to its host, reports through the atomic percent_, and posts its result to
 * onFinished on the main thread. From there the application quits, or the host closes after an
 * error message. Closing the panel aborts the worker and makes a late result ineffective.
 */
#include "ui/panels/download_update_dialog.h"

#include "ui/models/main_thread.h"
#include "ui/models/text.h"
#include "ui/toolkit/application.h"
#include "ui/toolkit/controls.h"
#include "ui/toolkit/layouts.h"
#include "ui/toolkit/panel_host.h"
#include "ui/toolkit/sheets.h"

#include <QDialogButtonBox>
#include <QProgressBar>
#include <QTimer>

QXDownloadUpdateDialog::QXDownloadUpdateDialog(const XStr &downloadVersion, PanelPtr panelReturnTo,
                                               UpdateService service)
    : version_(downloadVersion), returnTo_(std::move(panelReturnTo)), service_(std::move(service)),
      progress_(progressBar("progress", "Download progress"))
{
    QVBoxLayout *const page = columnLayout(nullptr, 24, 12);
    page->addStretch();
    page->addWidget(titleLabel("Downloading version " + toQ(version_)));
    page->addWidget(progress_);
    page->addWidget(noteLabel("The application quits when the installer opens."));
    page->addStretch();

    auto *const footer = new Footer;
    QPushButton *const cancel = pushButton("cancel", "Cancel");
    footer->buttons()->addButton(cancel, QDialogButtonBox::RejectRole);
    connect(cancel, &QPushButton::clicked, this, &QXDownloadUpdateDialog::panelCancel);

    QVBoxLayout *const all = columnLayout(this, 0, 0);
    all->addLayout(page, 1);
    all->addWidget(footer);

    progress_->setRange(0, 100);
    // The worker can't touch the progress bar, so the main thread polls percent_ ten times a
    // second.
    auto *const timer = new QTimer(this);
    connect(timer, &QTimer::timeout, this, [this] { progress_->setValue(static_cast<int>(percent_)); });
    timer->start(100);
}

void QXDownloadUpdateDialog::panelAttachedToHost(ZKTPanelHostBase *)
{
    // The worker uses version_, percent_ and service_ by reference to this object. download_ is
    // declared after them and is therefore destroyed first.
    download_.start([this, post = MainThreadPoster(this)] {
        const XStr error = DownloadAndOpenUpdate(version_, percent_, service_);
        post([this, error] { onFinished(error); });
    });
}

void QXDownloadUpdateDialog::panelCancel()
{
    // Only changes the panel. The download is stopped in panelWillClose.
    host()->setCurrentPanel(returnTo_);
}

void QXDownloadUpdateDialog::panelWillClose()
{
    // An aborted download may still post a result, which onFinished must ignore: it would show an
    // error or quit the application after the user has left.
    isClosed_ = true;
    download_.abort();
}

void QXDownloadUpdateDialog::onFinished(const XStr &error)
{
    if (isClosed_)
        return;
    if (error.IsEmpty())
        return quitApplication();
    tell(this, toQ(error), {}, [this] { host()->close(); });
}
