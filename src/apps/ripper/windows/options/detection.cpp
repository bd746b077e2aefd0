/*
 * Runs a measurement of a drive behind a sheet that can be cancelled, and hands the outcome to the
 * caller. runTest() asks for confirmation, shows a DetectionSheet and, once that is accepted,
 * shows either the error or the text that storeResult gives back. The sheet waits until the drive
 * is idle, runs the test in the background and brings progress and result back to the main thread.
 */
#include "apps/ripper/windows/options/detection.h"

#include "apps/ripper/state/drives.h"
#include "cdrip/drive/detection.h"
#include "core/threads/abort.h"
#include "ui/models/main_thread.h"
#include "ui/models/text.h"
#include "ui/toolkit/controls.h"
#include "ui/toolkit/sheets.h"

#include <QProgressBar>
#include <QVBoxLayout>

namespace
{

using Test = DriveDetection (*)(const XStr &, const DetectionProgress &);

class DetectionSheet : public Sheet
{
public:
    DetectionSheet(const QString &title, const CDDADrive &drive, Test test)
        : Sheet(title), drive_(drive), test_(test), progress_(progressBar("progress", title))
    {
        progress_->setRange(0, 100);
        body()->addWidget(headingLabel("Drive: " + toQ(drive.driveDeviceName())));
        body()->addWidget(progress_);
        addCancelButton();
        setPreferredSize(440);
        connect(&drives_, &WatchedDrives::changed, this, &DetectionSheet::startWhenDriveIsIdle);
    }
    // Tells a test that is still running to stop, whichever way the sheet goes away. The task
    // holds its own reference to the aborter, which therefore outlives the sheet.
    ~DetectionSheet() override { aborter_->set(); }

    DriveDetection detection;

private:
    // The disc may have been inserted just before. Reading it at the same time would spoil the measurements.
    void startWhenDriveIsIdle()
    {
        const DiscsByDrive discs = drives_.discs();
        const auto disc = discs.find(drive_.name());
        // The signal can arrive many times, but only one test may run. A drive for which no disc
        // is listed does not hold the test back once no new disc is being checked.
        if (isStarted_ || drives_.isCheckingNewDisc() ||
            (disc != discs.end() && !disc->second->isTechnicalComplete()))
            return;
        isStarted_ = true;
        drives_.setBusyDrive(drive_.name());
        runInBackground(this, [this, drive = drive_.name(), test = test_, aborter = aborter_,
                               post = MainThreadPoster(this)] {
            const KL::abortScope untilClosed(*aborter);
            const auto showProgress = [&](int percent) {
                post([this, percent] { progress_->setValue(percent); });
            };
            // The test runs here, in the background, while the capture is initialised. Only the
            // body of the returned function touches the sheet.
            return [this, found = test(drive, showProgress)] {
                detection = found;
                // After a cancel the sheet is hidden, and accept() must not finish it a second
                // time.
                if (isVisible())
                    accept();
            };
        });
    }

    const CDDADrive drive_;
    const Test test_;
    QProgressBar *const progress_;
    WatchedDrives drives_;
    bool isStarted_ = false;
    std::shared_ptr<KL::aborter> aborter_ = std::make_shared<KL::aborter>();
};

// storeResult stores the result and returns the message for the user.
void runTest(const QString &title, const QString &explanation, const CDDADrive &drive, Test test,
             QWidget *parent, std::function<QString(const DriveDetection &)> storeResult)
{
    ask(parent, title, explanation, "Detect", [=](bool accepted) {
        if (!accepted)
            return;
        // Checked after the question is answered, since a rip could start while it was open.
        if (ZKTDriveListWatcher2::sharedInstance()->isDriveBusy(drive.name()))
            return tell(parent, "Another window is ripping this disc.");
        auto *const sheet = new DetectionSheet(title, drive, test);
        runSheet(sheet, parent, [=](int result) {
            const XStr &error = sheet->detection.ErrorMessage;
            // storeResult runs only for a test that ended without an error, so a cancelled or
            // failed one changes no option.
            if (result == QDialog::Accepted)
                tell(parent, error.IsEmpty() ? storeResult(sheet->detection) : toQ(error));
        });
    });
}

}   // namespace

void runDetectC2(const CDDADrive &drive, QWidget *parent, std::function<void()> onC2Detected)
{
    runTest("Detect C2 Error Pointers",
            "Some drives report which audio they could not read. To find out whether this one does, insert a "
            "scratched audio CD. It is read until the drive reports an error.",
            drive, DetectC2, parent, [=](const DriveDetection &detection) {
                // A disc without errors proves nothing about the drive, so the caller is not told
                // and its option stays as it was.
                if (!detection.ReportsC2)
                    return "C2 error pointers were not detected, either the CD has no scratches, or the "
                           "drive does "
                           "not support C2 error pointers.";
                onC2Detected();
                return "C2 error pointers were detected and will be used.";
            });
}

void runDetectCache(const CDDADrive &drive, QWidget *parent, std::function<void(int32_t)> onCacheDetected)
{
    runTest("Detect the Read Cache",
            "A drive that caches audio answers a second reading with the errors of the first. To measure its "
            "cache, insert an audio CD without scratches.",
            drive, DetectCache, parent, [=](const DriveDetection &detection) {
                onCacheDetected(detection.CacheBytes);
                // 2097152 bytes are shown as 2048 KB.
                return detection.CacheBytes == 0
                           ? QString("The drive does not appear to cache audio.")
                           : QString("The drive caches %1 KB of audio.").arg(detection.CacheBytes / 1024);
            });
}
