/*
 * Downloads a picture on a worker thread while a sheet shows a busy bar, then closes the sheet
 * with the data or shows the failure in it. downloadPicture starts the download before it runs the
 * sheet, and reads the data once the sheet has ended with 1. The worker doesn't touch the widgets
 * itself, but posts closures that do.
 */
#include "ui/artwork/download_sheet.h"

#include "metadata/web_service.h"
#include "ui/models/main_thread.h"
#include "ui/models/text.h"
#include "ui/toolkit/controls.h"
#include "ui/toolkit/layouts.h"
#include "ui/toolkit/theme.h"

#include <QProgressBar>

CDRipperArtFromURL::CDRipperArtFromURL()
    : Sheet("Download Artwork"), heading_(headingLabel("Downloading the picture…")),
      link_(new Label({}, Tone::Secondary)), failure_(new Label({}, Tone::Bad)),
      progress_(progressBar("progress", "Download"))
{
    link_->setElideMode(Qt::ElideMiddle);
    link_->setMinimumWidth(scaled(360));
    failure_->setElideMode(Qt::ElideRight);
    // An empty range makes the bar show activity without a percentage.
    progress_->setRange(0, 0);
    for (QWidget *part : std::initializer_list<QWidget *>{heading_, link_, progress_, failure_})
        body()->addWidget(part);
    failure_->hide();
    cancel_ = addCancelButton();
    setPreferredSize(460);
}

void CDRipperArtFromURL::setUrlFrom(const XStr &link)
{
    link_->setText(toQ(link));
    thread_.start([this, url = link.ToUTF8(), post = MainThreadPoster(this)] {
        try {
            // A missing result and an empty one both become an exception, so they reach
            // showFailure like other network errors.
            XMem bytes = DownloadFile(url).value_or(XMem());
            if (bytes.empty())
                throw KL::network_error("There is no picture at this address.");
            post([this, bytes = std::move(bytes)]() mutable {
                downloaded_ = std::move(bytes);
                if (isVisible())   // not cancelled meanwhile
                    accept();
            });
        } catch (const KL::network_error &error) {
            post([this, reason = QString::fromUtf8(error.what())] { showFailure(reason); });
        }
    });
}

void CDRipperArtFromURL::showFailure(const QString &reason)
{
    heading_->setText("Could not download the picture.");
    progress_->hide();
    failure_->setText(reason);
    failure_->show();
    cancel_->setText("Close");
}

void downloadPicture(QWidget *parent, const XStr &link, std::function<void(XMem)> onDownloaded)
{
    auto *sheet = new CDRipperArtFromURL;
    sheet->setUrlFrom(link);
    runSheet(sheet, parent, [sheet, onDownloaded = std::move(onDownloaded)](int result) {
        // After a failure the sheet isn't accepted, so the callback isn't called.
        if (result == 1)
            onDownloaded(sheet->downloaded());
    });
}
