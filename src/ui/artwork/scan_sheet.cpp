/*
 * Runs a scan in the background and shows its progress, then lets the user crop the result. Dialog
 * and worker share one Scan object per run: the worker writes the percentage, a timer reads it,
 * and the destructor sets the stop event. startScan and onScanEnded both change the state first
 * and then call refresh, which derives from it what is enabled and visible.
 */
#include "ui/artwork/scan_sheet.h"

#include "ui/artwork/crop_view.h"
#include "ui/artwork/images.h"
#include "ui/models/main_thread.h"
#include "ui/models/text.h"
#include "ui/toolkit/controls.h"
#include "ui/toolkit/layouts.h"
#include "ui/toolkit/theme.h"

#include <QComboBox>
#include <QProgressBar>

static const char StartHint[] = "Place the picture on the scanner, then press Scan.";

QXScanPictureDialog2::QXScanPictureDialog2(std::vector<Scanner> scanners)
    : Sheet("Scan Artwork", Metrics::tableMargin), scanners_(std::move(scanners)), scanner_(new QComboBox),
      picture_(new CropView("Scanned picture")), status_(new Label({}, Tone::Secondary)),
      progress_(progressBar("progress", "Scan", true)), scanButton_(pushButton("scan", "&Scan"))
{
    scanner_->setObjectName("scanner");
    // Items are added in the order of scanners_, so startScan can use the current index for both.
    for (const Scanner &scanner : scanners_)
        scanner_->addItem(toQ(scanner.Name));
    auto *const row = rowLayout();
    row->addWidget(buddyLabel("S&canner", scanner_));
    row->addWidget(scanner_, 1);
    row->addWidget(scanButton_);
    auto *const card = new Card(4);
    card->body()->addWidget(picture_);
    picture_->setEmptyMessage(StartHint);
    body()->setSpacing(scaled(Metrics::groupGap));
    body()->addLayout(row);
    body()->addWidget(card, 1);

    status_->setObjectName("status");
    status_->setElideMode(Qt::ElideRight);
    progress_->setFixedWidth(scaled(96));
    footer()->addLeading(progress_);
    footer()->addLeading(status_, 1);
    addCancelButton();
    accept_ = addAcceptButton("&Use This Picture");
    setPreferredSize(620, 640);
    refresh();
    scanButton_->setFocus();

    connect(scanButton_, &QPushButton::clicked, this, &QXScanPictureDialog2::startScan);
    // The timer runs only while scan_ is set, because refresh stops it in the same call that
    // follows the reset. So scan_ needs no check here.
    connect(&progressTimer_, &QTimer::timeout, this, [this] { progress_->setValue(scan_->percent); });
}

QXScanPictureDialog2::~QXScanPictureDialog2()
{
    // Only signals the worker and doesn't wait. The worker holds its own reference, so the event
    // outlives this dialog.
    if (scan_)
        scan_->stop.Set();
}

XMem QXScanPictureDialog2::currentImageData() const
{
    return kl_exportJPEG(picture_->croppedImage());
}

void QXScanPictureDialog2::startScan()
{
    scan_ = std::make_shared<Scan>();
    scan_->stop.Open();
    // Removing the previous picture also makes refresh disable the accept button during the scan.
    picture_->setImage({});
    picture_->setEmptyMessage("Scanning…");
    status_->clear();
    // The scan and the device are copied into the closure, so the worker reads no members that the
    // dialog may change.
    runInBackground(this, [this, scan = scan_, device = scanners_[size_t(scanner_->currentIndex())].Device] {
        QImage image;
        QString failure;
        try {
            const XMem picture =
                ScanPicture(device, scan->stop, [&](int percent) { scan->percent = percent; });
            image = KLLoadImageFitting(picture);
            if (image.isNull())
                failure = "The scanner sent no picture.";
        } catch (const std::exception &error) {
            failure = QString::fromUtf8(error.what());
        }
        // The worker leaves the widgets alone; they are changed only by the closure it returns.
        return [this, image, failure] { onScanEnded(image, failure); };
    });
    refresh();
}

void QXScanPictureDialog2::onScanEnded(const QImage &image, const QString &failure)
{
    // Must be reset before refresh, which would otherwise still treat the scan as running.
    scan_ = nullptr;
    picture_->setImage(image);
    picture_->setEmptyMessage(StartHint);
    status_->setTone(failure.isEmpty() ? Tone::Secondary : Tone::Bad);
    status_->setText(failure.isEmpty() ? "Drag a frame around the part to use." : failure);
    // Comes before setFocus, since a disabled button can't take the focus. After a failure there
    // is no picture to accept, so the focus goes to the scan button.
    refresh();
    (failure.isEmpty() ? accept_ : scanButton_)->setFocus();
}

void QXScanPictureDialog2::refresh()
{
    const bool isScanning = scan_ != nullptr;
    scanner_->setEnabled(!isScanning);
    scanButton_->setEnabled(!isScanning);
    accept_->setEnabled(picture_->hasImage());
    progress_->setVisible(isScanning);
    // Clears the value of the last run, so that the next one doesn't begin with a filled bar.
    progress_->setValue(0);
    if (isScanning)
        progressTimer_.start(100);
    else
        progressTimer_.stop();
}
