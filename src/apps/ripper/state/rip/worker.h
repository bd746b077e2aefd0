#pragma once

#include "apps/ripper/state/prompts.h"
#include "apps/ripper/state/shown_disc.h"
#include "platform/power.h"

#include <QTimer>

// Runs the rips of a window: it makes the checks and asks the questions before a rip, reports the progress,
// and carries out the actions after it. No function waits for the drive or the ripping thread.
class CDRipperWorker : public QObject
{
    Q_OBJECT

public:
    // Names of settings. The values are numbers under the default key.
    static constexpr const wchar_t *noErrorLogSetting = L"Ripper-NoDisplayError";
    static constexpr const wchar_t *infoLogSetting = L"Ripper-DisplayInfo";

    CDRipperWorker(ShownDisc &disc, RipperPrompts &prompts);
    ~CDRipperWorker() override;

    // This action is carried out when all windows have finished ripping. It holds for one rip: nobody expects
    // it after a disc that is inserted the next day.
    std::optional<PowerAction> optAfterRipping;
    // What the menu changes: the action of this window, or after its rip the one that waits for the others.
    std::optional<PowerAction> &actionAfterRipping();
    // Whether an action follows or has followed the last rip, even if its window is closed.
    static bool isActionRequested();

    // Call this when the user requests a rip that can't begin yet. The action after the rips of other windows
    // waits while the result exists. It is dropped if no rip has begun by then, since the user has to correct
    // something first.
    std::shared_ptr<void> expectRip();
    // Rips the checked tracks, of which there must be some. The shown disc must not change while isRipping()
    // is true.
    void beginRipping(const CDRipperProfile &profile);
    void cancelRip();
    void skipToNextTrack();
    // Call this when the window closes. The rip is cancelled and ends in the background, without a report.
    // The function gets its disc with the messages at once, and in the background again at the end.
    void onClose(const std::function<void(const CDDATrackList &)> &storeMessages = {});

    bool isRipping() const { return job_ != nullptr; }   // also true during the checks before the rip
    // The disc of the last rip. Its messages can still be shown after it was ejected.
    const CDDATrackList::Pointer &lastRippedDisc() const { return lastRippedDisc_; }
    const QString &progressText() const { return progressText_; }
    // Returns the progress of the track that is being read.
    std::optional<int> progressPercent() const { return progressPercent_; }

Q_SIGNALS:
    void rippingChanged();
    void ripped();   // a rip has ended, maybe because it was cancelled; emitted before rippingChanged
    void progressChanged();

private:
    struct Job;
    struct Request;
    using Step = void (CDRipperWorker::*)();

    void runCheck(std::function<XStr()> findProblem, Step next);
    void planSongs();
    void askAboutExistingFiles();
    void checkDisc();
    void startThread();
    void poll();
    void complete(bool aborted);
    void endJob();
    void runAfterRipAction();
    void showStatusReport(const CDDATrackList &disc, bool aborted, bool isEjected);

    ShownDisc &disc_;
    RipperPrompts &prompts_;
    std::shared_ptr<Job> job_;
    std::weak_ptr<Request> request_;
    CDDATrackList::Pointer lastRippedDisc_;
    std::unique_ptr<class ZKTPreventSleep> preventSleep_;
    QTimer timer_;
    QString progressText_;
    std::optional<int> progressPercent_;
};
