#pragma once

#include "conversion/run.h"
#include "ui/toolkit/panel.h"

class QToolButton;
class QTabBar;
class QStackedWidget;
class QTreeView;

// The messages about one file.
struct ZKTStatusLogEntry {
    QXConvertSource source2;
    XStr fnTo = {};
    XStr encoderName = {};
    XStrList entries = {};
    bool isIncomplete = false;   // converted, but the source is damaged
    bool isAboutPlan = false;    // says what the run was going to do, not what it did
    XStrList outputs = {};       // if there are several, so that fnTo is empty
};

// Gets each source that failed or was not converted once, and the log as the panel to return to.
using ReconvertCommand = std::function<void(std::vector<QXConvertSource> failed, const PanelPtr &log)>;

// It is not stored, since the files may be converted in another way before the log is shown.
constexpr const wchar_t *ReconvertMessage =
    L"\"Re-Convert\" continues the conversion, and adds missing ReplayGain, pictures and playlists if these "
    L"were chosen. If you have changed a list of several formats since, choose them again.";

struct ZKTStatusLogContext {
    std::vector<ZKTStatusLogEntry> errors = {};   // and files that were converted incompletely
    std::vector<ZKTStatusLogEntry> infos = {};
    QString titleActionOverride = {};   // replaces "Conversion"
    bool sizeToHost = false;
    QString summary = {};   // the number of successes and failures, shown above the lists
    QString remarks = {};   // shown below it; not stored, since the next run says them again
    // Each button is shown if its function is set.
    ReconvertCommand reconvert = {};
    std::function<void()> ejectDisc = {};
    XStr batchProfile = {};        // of the converter, whose settings were used; empty: the ordinary ones
    bool hidesInfos = false;       // unless there are no errors
    bool hasKeptSources = false;   // that the user wanted deleted
    size_t lossyOutputs = 0;       // that lack something that their sources have, such as chapters
    size_t leftCovers = 0;         // pictures in folders of sources that were not copied
    size_t quietOutputs = 0;       // that don't reach their target loudness
    size_t distortedOutputs = 0;   // that an effect has made too loud
    size_t songsWithoutGain = 0;   // that only albums should get
    size_t lostGains = 0;          // that the replaced files had
    bool isStopped = false;        // before its end, so that more than the failed files may be missing
    // All files that were not converted, without messages: those that the run never started have none.
    std::vector<ZKTStatusLogEntry> unconverted = {};

    void addLogs(const std::vector<ConversionRun::Log> &logs);
    void addUnconverted(const std::vector<ConversionRun::Log> &logs);
    void explainReconvert();   // unless only the listed errors are left to mend
    std::vector<const ZKTStatusLogEntry *> entriesToReconvert() const;
    size_t countFailedFiles() const;
    size_t countIncompleteFiles() const;
    // About a whole batch, a source that was not deleted, or older pieces beside those of a split source.
    bool hasImportantInfos() const;
    bool hasNews() const { return !errors.empty() || hasImportantInfos() || lossyOutputs > 0; }
    bool hasNewsForNextStart() const;   // what the run was going to do isn't news then
    bool isEmpty() const { return errors.empty() && infos.empty() && unconverted.empty(); }
};

// Shows the messages of a conversion or a rip. Leaving it returns the host to its root panel, or closes the
// host.
class ZKTStatusLogDialog : public ZKTPanel
{
    Q_OBJECT

public:
    explicit ZKTStatusLogDialog(ZKTStatusLogContext context);
    void
    forgetStored();   // call it when the files are converted again: the log isn't shown at the next start

    QString panelName() const override;
    QString panelSizeClass() const override { return "Conversion Log"; }
    QSize panelMinSize() const override { return {500, 400}; }
    QSize panelPreferredSize() const override { return {760, 520}; }
    bool panelSizeToHost() const override { return context_->sizeToHost; }
    void panelDidBecomeVisible() override;
    QWidget *panelInitialFirstResponder() override;
    void panelCancel() override;

private:
    void addTab(bool errors);
    QWidget *makeFooter();
    QTreeView *currentList() const;
    void refreshCopyButton();
    std::vector<QXConvertSource> failedSources() const;

    const std::shared_ptr<const ZKTStatusLogContext> context_;   // shared with the lists
    QTabBar *tabs_;
    QStackedWidget *lists_;
    bool isExpanded_ = false;
    QToolButton *copy_ = nullptr;
};
