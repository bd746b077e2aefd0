#pragma once

#include "conversion/run.h"
#include "ui/models/desktop_services.h"
#include "ui/panels/status_log.h"

#include <QElapsedTimer>
#include <QTimer>

class EncoderList;
class Label;
class QHBoxLayout;
class QPushButton;
class QMenu;
class QProgressBar;

// Starts a conversion and shows its progress. Afterwards, it carries out the action that the user has chosen,
// such as a shutdown. Leaving the panel cancels a conversion that is still running.
class ZKTProgressDialog : public ZKTPanel
{
    Q_OBJECT

public:
    // If the run is repeated, the settings of the batch profile are used again.
    ZKTProgressDialog(QXConversionSpec spec, XStr batchProfile);
    ~ZKTProgressDialog() override { endRun(); }

    QString panelName() const override;
    QString panelHelpURL() const override { return "converting"; }
    QSize panelMinSize() const override { return {560, 0}; }
    QSize panelPreferredSize() const override;
    bool panelIsWorking() const override { return run_ != nullptr; }
    QWidget *panelInitialFirstResponder() override;
    void panelWillClose() override;
    void panelCancel() override;

private:
    void leave();
    void showStoppedRun();
    static ZKTStatusLogContext logOfStoppedRun(const ConversionRun &run,
                                               const std::vector<QXFinishedSource> &sources, size_t numFiles,
                                               bool writesFiles);
    QLayout *makeSummary();
    QWidget *makeFooter();
    void fillOptionsMenu(QMenu *menu);
    void setEncoderCount(size_t count);
    void growTo(int wantedHeight);
    void togglePause();

    void refresh();
    void showLogos(const XStrList &encoderNames);
    void onAllDone();
    void runAfterConversion();
    void showResult();
    void showLog(bool withInfos);
    bool isShown() const;
    // The function is called on another thread when all workers have ended.
    void endRun(std::function<void(const ConversionRun &run)> afterwards = {});

    const XStr batchProfile_;
    const size_t numFiles_;
    const size_t numCopies_;
    const size_t keptByRules_, playlistsLeftOut_;
    const XStrList encoderNames_;
    const bool writesFiles_;
    const bool onlyTestsFiles_;
    std::unique_ptr<ConversionRun> run_;   // null after the conversion has ended or was cancelled
    const size_t maxEncoders_;
    size_t encoderCount_;
    bool isPaused_ = false;
    bool isDone_ = false;
    std::optional<PowerAction> afterConversion_;
    ZKTStatusLogContext log_;
    QString notification_;
    std::vector<QXFinishedSource> sources_;   // set when the conversion has ended
    size_t replacedBefore_ = 0;               // originals, by this conversion and those that ended before it

    QElapsedTimer clock_;
    int64_t elapsedMs_ = 0, pausedMs_ = 0;   // at the time of the last refresh
    QTimer refreshTimer_;
    ZKTPreventSleep preventSleep_;
    KLDockProgress dockProgress_;

    Label *main_ = nullptr, *elapsed_ = nullptr, *speed_ = nullptr, *left_ = nullptr;
    QHBoxLayout *logos_ = nullptr;
    XStrList shownLogos_;
    QProgressBar *bar_ = nullptr;
    EncoderList *encoders_ = nullptr;
    Label *remarks_ = nullptr;
    QPushButton *notes_ = nullptr;   // opens the log
    QPushButton *pause_ = nullptr, *cancel_ = nullptr, *finish_ = nullptr;
};
