#pragma once

#include "apps/ripper/state/prompts.h"
#include "apps/ripper/state/shown_disc.h"
#include "platform/power.h"

#include <QTimer>

// Takes a window's rip from the request to the report: the checks and questions before it, its progress, and
// what follows it. It never waits for the drive or the rip thread.
class CDRipperWorker : public QObject
{
    Q_OBJECT

public:
    // Settings: numbers under the default root.
    static constexpr const wchar_t *noErrorLogSetting = L"Ripper-NoDisplayError";
    static constexpr const wchar_t *infoLogSetting = L"Ripper-DisplayInfo";

    CDRipperWorker(ShownDisc &disc, RipperPrompts &prompts);
    ~CDRipperWorker() override;

    // Carried out once no window rips any more.
    std::optional<PowerAction> optAfterRipping;

    // Of the checked tracks. The shown disc must stay while isRipping().
    void beginRipping(const CDRipperProfile &profile);
    void cancelRip();
    void skipToNextTrack();
    // The window closes: the rip is cancelled and ends in the background, without a report.
    void onClose();

    bool isRipping() const { return job_ != nullptr; }   // the checks before it included
    const QString &progressText() const { return progressText_; }
    std::optional<int> progressPercent() const { return progressPercent_; }   // of the track being read

Q_SIGNALS:
    void rippingChanged();
    void progressChanged();

private:
    struct Job;
    using Step = void (CDRipperWorker::*)();

    void check(std::function<XStr()> findProblem, Step next);
    void askAboutExistingFiles();
    void checkDisc();
    void handOver();
    void poll();
    void complete(bool aborted);
    void endJob();
    void runAfterRipAction();
    void showStatusReport(const CDDATrackList &disc);

    ShownDisc &disc_;
    RipperPrompts &prompts_;
    std::shared_ptr<Job> job_;
    std::unique_ptr<class ZKTPreventSleep> preventSleep_;
    QTimer timer_;
    QString progressText_;
    std::optional<int> progressPercent_;
};
