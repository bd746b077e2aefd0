/*
 * Shows a running conversion and reports how it ended. A timer polls the ConversionRun, refresh()
 * copies its state into the widgets, and once it is done, onAllDone builds the log and leads to a
 * power action, the log or the finished page. Stopping goes through leave(), which gives the
 * workers some time before showStoppedRun collects what they have finished, while closing the
 * window stores a log for the next start. These ways all read what they need from the run before
 * endRun moves it to the background. From then on run_ is null, which is how the other methods
 * recognise that the conversion has ended.
 */
#include "apps/converter/windows/conversion/progress_dialog.h"

#include "apps/converter/state/conversion/progress_texts.h"
#include "apps/converter/windows/commands.h"
#include "apps/converter/windows/conversion/context.h"
#include "apps/converter/windows/conversion/encoder_list.h"
#include "core/application.h"
#include "engine/no_file.h"
#include "ui/models/formatters.h"
#include "ui/models/main_thread.h"
#include "ui/models/power_choices.h"
#include "ui/models/text.h"
#include "ui/pages/logos.h"
#include "ui/panels/stored_log.h"
#include "ui/toolkit/application.h"
#include "ui/toolkit/controls.h"
#include "ui/toolkit/menu_items.h"
#include "ui/toolkit/panel_host.h"
#include "ui/toolkit/sheets.h"
#include "ui/toolkit/theme.h"
#include "ui/toolkit/window_placement.h"

#include <QActionGroup>
#include <QDialogButtonBox>
#include <QMenu>
#include <QProgressBar>

namespace
{

// Eight updates a second.
constexpr int RefreshIntervalMs = 125;
constexpr const wchar_t *ShowInfoLogSetting = L"dZKTShowInfoLog";
constexpr const wchar_t *SkipFinishedSetting = L"zKTSkipedFinish";

// The originals that this process has replaced. Logs of earlier conversions can still be open, and must not
// change them again.
XStrList replacedOriginals;

// The first choice of a menu creates the action group as a child of the menu, and the following
// ones find it there. Being in one group, they exclude each other, so exactly one has the check
// mark.
void addChoice(QMenu *menu, const QString &title, bool isChosen, QObject *receiver,
               std::function<void()> choose)
{
    QActionGroup *group = menu->findChild<QActionGroup *>();
    QAction *const action = addCommand(menu, {}, title, true, receiver, std::move(choose));
    action->setCheckable(true);
    action->setChecked(isChosen);
    action->setActionGroup(group ? group : new QActionGroup(menu));
}

// Makes room for at least one and at most eight rows: 3 encoders get 3 rows, and 12 get 8. The
// result isn't scaled yet.
int heightForEncoders(size_t count)
{
    return static_cast<int>(std::clamp<size_t>(count, 1, 8)) * EncoderList::RowHeight + 214;
}

}   // namespace

// Whatever the dialog needs from the spec must be read before it is moved into the run. Members
// are initialised in the order of their declaration and not of this list, so run_ has to be
// declared after those that read the spec, and before maxEncoders_, which asks the run.
ZKTProgressDialog::ZKTProgressDialog(QXConversionSpec spec, XStr batchProfile)
    : batchProfile_(std::move(batchProfile)), numFiles_(spec.entries.size()), numCopies_(spec.copyCount()),
      keptByRules_(spec.keptByRules), playlistsLeftOut_(spec.writesFiles() ? spec.playlistsLeftOut : 0),
      encoderNames_(spec.encoderNames()), writesFiles_(spec.writesFiles()),
      onlyTestsFiles_(spec.onlyTestsFiles()), run_(std::make_unique<ConversionRun>(std::move(spec))),
      maxEncoders_(run_->GetProgress().Slots.size()), encoderCount_(maxEncoders_)
{
    clock_.start();
    QVBoxLayout *const page = columnLayout(nullptr, Metrics::pageMargin, Metrics::groupGap);
    page->setContentsMargins(page->contentsMargins() - QMargins(0, scaled(Metrics::gap), 0, 0));
    page->addLayout(makeSummary());
    page->addWidget(encoders_ = new EncoderList(maxEncoders_), 1);
    page->addWidget(remarks_ = noteLabel({}));
    remarks_->hide();
    page->addWidget(notes_ = linkButton("notes", {}));
    notes_->hide();
    connect(notes_, &QPushButton::clicked, this, [this] { showLog(true); });
    QVBoxLayout *const all = columnLayout(this, 0, 0);
    all->addLayout(page, 1);
    all->addWidget(makeFooter());

    // refresh() sets isDone_. onAllDone then stops this timer through endRun, so it runs only
    // once.
    connect(&refreshTimer_, &QTimer::timeout, this, [this] {
        refresh();
        if (isDone_)
            onAllDone();
    });
    refreshTimer_.start(RefreshIntervalMs);
    // Fills the page at once instead of after the first interval. Even if the run is already done,
    // onAllDone is left to the timer, since it needs the host of the panel.
    refresh();
}

QLayout *ZKTProgressDialog::makeSummary()
{
    main_ = titleLabel();
    main_->setObjectName("summary");
    main_->setElideMode(Qt::ElideRight);
    main_->setMinimumHeight(scaled(28));
    QHBoxLayout *const heading = rowLayout(nullptr, 0, 10);
    heading->addWidget(main_);
    heading->addLayout(logos_ = rowLayout(nullptr, 0, 4));
    heading->addStretch();

    QHBoxLayout *const times = rowLayout();
    // The three labels share the width equally, so the middle one stays centred when the length of
    // the others changes.
    const auto addTime = [&](Tone tone, Qt::Alignment alignment) {
        auto *const label = new Label({}, tone);
        label->setAlignment(alignment);
        times->addWidget(label, 1);
        return label;
    };
    elapsed_ = addTime(Tone::Secondary, Qt::AlignLeft);
    speed_ = addTime(Tone::Secondary, Qt::AlignHCenter);
    left_ = addTime(Tone::Normal, Qt::AlignRight);
    left_->setFont(boldFont());

    QVBoxLayout *const summary = columnLayout(nullptr, 0, 12);
    summary->addLayout(heading);
    summary->addWidget(bar_ = progressBar("progress", "Progress of the conversion"));
    summary->addLayout(times);
    return summary;
}

QWidget *ZKTProgressDialog::makeFooter()
{
    auto *const footer = new Footer;
    QPushButton *const options = pushButton("options", "&Options");
    auto *const menu = new QMenu(options);
    options->setMenu(menu);
    // The menu is filled whenever it opens, because its items depend on the state of the run, the
    // log and the choices made so far.
    connect(menu, &QMenu::aboutToShow, this, [this, menu] { fillOptionsMenu(menu); });
    footer->addLeading(options);
    pause_ = pushButton("pause", "&Pause");
    footer->buttons()->addButton(pause_, QDialogButtonBox::ActionRole);
    connect(pause_, &QPushButton::clicked, this, &ZKTProgressDialog::togglePause);
    // The button stops without a question, unlike the Escape key, which goes through panelCancel.
    cancel_ = addRejectButton(footer, "cancel", "Cancel", [this] { leave(); });
    finish_ = addPrimaryButton(footer, "finish", "Fi&nish", [this] { leave(); });
    // Takes the place of Cancel when the run is done.
    finish_->hide();
    return footer;
}

void ZKTProgressDialog::fillOptionsMenu(QMenu *menu)
{
    // clear() removes the actions, but the submenus are children of the menu and would pile up
    // each time it opens. Their action groups are deleted with them.
    qDeleteAll(menu->findChildren<QMenu *>(Qt::FindDirectChildrenOnly));
    menu->clear();
    QMenu *const encoding = menu->addMenu("&Encoding");
    for (size_t count = 1; count <= maxEncoders_; ++count)
        addChoice(encoding, count == 1 ? "Using 1 Encoder" : QString("Using %1 Encoders").arg(count),
                  count == encoderCount_, this, [this, count] { setEncoderCount(count); });
    QMenu *const after = menu->addMenu("&After Conversion");
    for (const PowerChoice &choice : PowerChoices)
        addChoice(after, choice.plainTitle(), choice.action == afterConversion_, this,
                  [this, choice] { afterConversion_ = choice.action; });
    // After the end, there are no encoders to set, and the action after the conversion has already
    // been chosen or not.
    encoding->setEnabled(!isDone_);
    after->setEnabled(!isDone_);
    menu->addSeparator();
    addSettingItem(*menu, "&Skip the Finished Page", SkipFinishedSetting, false);
    addSettingItem(*menu, "Show the &Information Log When Finished", ShowInfoLogSetting, false);
    addCommand(menu, {}, "Show Conversion &Log", !log_.isEmpty(), this, [this] { showLog(true); });
}

QString ZKTProgressDialog::panelName() const
{
    return isDone_ ? "[Finished] " + toQ(GetAppName()) : QString();
}

QSize ZKTProgressDialog::panelPreferredSize() const
{
    return {680, heightForEncoders(encoderCount_)};
}

QWidget *ZKTProgressDialog::panelInitialFirstResponder()
{
    return pause_;
}

// Can be called from a menu that was opened before the run ended, hence the check. The window
// grows for more encoders, but doesn't shrink for fewer.
void ZKTProgressDialog::setEncoderCount(size_t count)
{
    if (!run_)
        return;
    if (count > encoderCount_)
        growTo(scaled(heightForEncoders(count)));
    encoderCount_ = count;
    run_->SetSlotCount(count);
}

void ZKTProgressDialog::growTo(int wantedHeight)
{
    if (wantedHeight <= height())
        return;
    // Only the difference is added, since the window also contains parts outside this panel: if
    // the panel has a height of 400 and needs 450, the window grows by 50. Its lower edge may then
    // be outside the screen, so it is moved.
    window()->resize(window()->size() + QSize(0, wantedHeight - height()));
    moveOntoScreen(window());
}

void ZKTProgressDialog::togglePause()
{
    if (!run_)
        return;
    isPaused_ = !isPaused_;
    run_->SetPause(isPaused_);
    pause_->setText(isPaused_ ? "&Resume" : "&Pause");
}

// After the last pass, the texts describe the whole conversion instead of that pass.
void ZKTProgressDialog::refresh()
{
    // Needs a run. That holds because the timer is stopped wherever the run is cancelled or given
    // away.
    ConversionRun::Progress progress = run_->GetProgress();
    isDone_ = progress.CurrentStage == ConversionRun::Stage::Done;
    if (isDone_) {
        // The run reports its current pass, so the totals that were taken from the spec in the
        // constructor replace those values.
        progress.Files = numFiles_;
        progress.Copies = numCopies_;
        progress.WritesFiles = writesFiles_;
        progress.EncoderNames = encoderNames_;
        progress.Ratio = 1;
    }
    if (progress.CurrentStage == ConversionRun::Stage::Finishing)
        progress.EncoderNames.Clear();
    // The time since the last refresh counts as paused if the run is paused now. Going from 1000
    // to 1125 ms during a pause adds 125 ms. A pause is therefore measured with the precision of
    // one interval.
    const int64_t before = std::exchange(elapsedMs_, clock_.elapsed());
    pausedMs_ += isPaused_ ? elapsedMs_ - before : 0;
    const ProgressTexts texts(progress, elapsedMs_, pausedMs_, isPaused_);
    main_->setText(texts.main);
    showLogos(progress.EncoderNames);
    elapsed_->setText(texts.elapsed);
    left_->setText(texts.left);
    // Later passes don't overwrite the speed of the first one, unless no speed has been shown yet.
    if (progress.Pass == 0 || speed_->text().isEmpty())
        speed_->setText(texts.speed);
    // The bar has whole percents, and the dock gets the same rounded value, so that both agree: a
    // ratio of 0.347 is shown as 35 and 0.35.
    bar_->setValue(qRound(progress.Ratio * 100));
    dockProgress_.showProgress(bar_->value() / 100.0, isPaused_);
    encoders_->showEncoders(progress.Slots);
}

void ZKTProgressDialog::showLogos(const XStrList &encoderNames)
{
    // Stores the new names and compares the old ones in one step. Without this test, the logos
    // would be rebuilt at every refresh.
    if (std::exchange(shownLogos_, encoderNames) == encoderNames)
        return;
    // Deleting a widget also removes its item from the layout, so the first item is the next one
    // until none is left.
    while (QLayoutItem *const item = logos_->itemAt(0))
        delete item->widget();
    for (const XStr &name : encoderNames)
        if (const QIcon logo = codecLogo(name); !logo.isNull())
            logos_->addWidget(new IconLabel(logo, 28));
}

static size_t countUnsafeFiles(const std::vector<QXFinishedSource> &sources)
{
    size_t count = 0;
    for (const QXFinishedSource &source : sources)
        count += source.unsafeOutputs.Count();
    return count;
}

// The first half reads from the run, which endRun takes away. The summary comes after that call,
// because it needs sources_, which endRun fills.
void ZKTProgressDialog::onAllDone()
{
    const std::vector<ConversionRun::Log> logs = run_->GetLogs();
    const ConversionRun::Progress progress = run_->GetProgress();
    const int64_t writtenAtEnd = progress.WrittenAtEnd;
    remarks_->setText(remarksText(keptByRules_, progress.SongsInOtherFormats, playlistsLeftOut_));
    log_.addLogs(logs);
    log_.addUnconverted(run_->GetUnconverted());
    // The larger of the two numbers is used and not their sum, so that a file that appears in both
    // lists isn't counted twice.
    notification_ = completionText(
        numFiles_, std::max(log_.errors.size(), log_.unconverted.size()),
        static_cast<size_t>(std::ranges::count_if(logs, &ConversionRun::Log::LacksDisk)), writtenAtEnd);
    const XStrList destinations = run_->GetDestinations();
    endRun();
    log_.summary = numFiles_ == 0
                       ? nothingConvertedText(writtenAtEnd)
                       : conversionCountText(numFiles_, log_.countFailedFiles(), log_.countIncompleteFiles(),
                                             writesFiles_, countUnsafeFiles(sources_));
    // A task that processes all files at the end reports its errors together, so they can't be counted.
    if (std::ranges::any_of(log_.errors, [](const ZKTStatusLogEntry &entry) {
            return entry.source2.urlPerceived().IsEmpty();
        }))
        log_.summary += ", but the batch ended with errors";
    // Replaces the main text only after a test without any error. refresh() can't overwrite it,
    // since the timer has been stopped.
    if (onlyTestsFiles_ && numFiles_ > 0 && log_.errors.empty() && log_.unconverted.empty())
        main_->setText("No faults found in the audio of " +
                       formatCount(static_cast<int64_t>(numFiles_), "file"));
    if (writesFiles_)
        deleteOutdatedStatusLogs(sources_, destinations);
    finish_->show();
    finish_->setFocus();
    cancel_->hide();
    pause_->setEnabled(false);
    // Adds up the height of the texts that have just become visible. These are already pixels, so
    // only the part for the encoders is scaled below. The bar provides the width, because the
    // remarks haven't been laid out yet.
    int notesHeight = 0;
    if (!remarks_->text().isEmpty()) {
        remarks_->show();
        notesHeight += scaled(Metrics::groupGap) + remarks_->heightForWidth(bar_->width());
    }
    if (const QString notes = notesText({.lossyFiles = log_.lossyOutputs,
                                         .leftCovers = log_.leftCovers,
                                         .quietFiles = log_.quietOutputs,
                                         .distortedFiles = log_.distortedOutputs,
                                         .songsWithoutGain = log_.songsWithoutGain,
                                         .lostGains = log_.lostGains});
        !notes.isEmpty()) {
        notes_->setText(notes);
        notes_->show();
        notesHeight += scaled(Metrics::groupGap) + notes_->sizeHint().height();
    }
    if (notesHeight > 0)
        growTo(scaled(heightForEncoders(encoderCount_)) + notesHeight);
    // panelName() depends on isDone_, so the host has to ask for it again.
    host()->panelNameChanged();
    if (afterConversion_)
        runAfterConversion();
    else
        showResult();
}

void ZKTProgressDialog::runAfterConversion()
{
    // The action was chosen from PowerChoices, so the search for its title can't fail. If the
    // action isn't carried out, a message says so, and the result is shown after it.
    const PowerAction action = *afterConversion_;
    const QString failureText =
        QString("\"%1\" was not carried out.")
            .arg(std::ranges::find(PowerChoices, afterConversion_, &PowerChoice::action)->plainTitle());
    if (ZKTPanelHostBase::isAnyWorking())
        return tell(this, failureText, "Another window is still working.", [this] { showResult(); });
    // Sleep keeps all windows as they are. For the other actions, they must be able to close, so
    // unsaved changes prevent them.
    if (action != PowerAction::Sleep && !canCloseAllHosts())
        return tell(this, failureText, "Another window has unsaved changes.", [this] { showResult(); });
    // The process may end with the action, and nobody sees the log before that. It is stored first
    // for this reason.
    if (log_.hasNews()) {
        ZKTStatusLogContext log = log_;
        log.batchProfile = batchProfile_;
        storeStatusLog(std::move(log), sources_);
    }
    // After sleep, the process continues, and the user finds the result. If another action has
    // been accepted, nothing more is shown.
    requestPowerAction(action, this, [this, action, failureText](bool done) {
        if (!done)
            tell(this, failureText, "The system refused, or could not be reached.", [this] { showResult(); });
        else if (action == PowerAction::Sleep)
            showResult();
    });
}

// The notification is posted even if the user has opened another panel in this window, but that
// panel isn't replaced by the log or closed.
void ZKTProgressDialog::showResult()
{
    postNotification(toQ(GetAppName()), notification_);
    if (!isShown())
        return;
    // Only the log shows the path of a batch's report, and why a source was not deleted.
    const bool showsInfos = XRegistry::GetDWORD(ShowInfoLogSetting) != 0 || log_.hasImportantInfos();
    const bool hasNotes = !notes_->text().isEmpty();
    // Errors always lead to the log. Without errors and infos to show, the finished page stays,
    // unless the user skips it and it has no notes.
    if (!log_.errors.empty() || (showsInfos && !log_.infos.empty()))
        showLog(showsInfos || hasNotes);
    else if (XRegistry::GetDWORD(SkipFinishedSetting) && !hasNotes)   // this page names them
        host()->conversionAllDone();
}

void ZKTProgressDialog::showLog(bool withInfos)
{
    // Works on a copy, so that the log can be opened several times from the menu and the notes.
    ZKTStatusLogContext context = log_;
    context.remarks = (remarks_->text() + '\n' + notes_->text()).trimmed();
    context.hidesInfos = !withInfos;
    context.batchProfile = batchProfile_;
    // Collects the files that would be written over their own source when they are converted
    // again.
    std::set<XStr> inPlace;
    for (const ZKTStatusLogEntry *const entry : context.entriesToReconvert())
        if (entry->fnTo == entry->source2.urlPerceived())
            inPlace.insert(entry->fnTo);
    // The log can outlive this dialog, so the function holds copies and doesn't use the dialog
    // itself.
    context.reconvert = [all = sources_, profile = batchProfile_, before = replacedBefore_,
                         inPlace](std::vector<QXConvertSource> failed, const PanelPtr &log) {
        // Contains what later conversions have replaced. If this one ended with 7 entries in the
        // list and there are 9 now, these are the last two. Such a file no longer is the original
        // that failed here, so it is left out.
        const std::set<XStr> replacedSince(replacedOriginals.begin() + static_cast<ptrdiff_t>(before),
                                           replacedOriginals.end());
        std::erase_if(failed, [&](const QXConvertSource &source) {
            return inPlace.contains(source.urlPerceived()) && replacedSince.contains(source.urlPerceived());
        });
        QXConvertContext::convertAgain(std::move(failed), log, all, profile);
    };
    context.explainReconvert();
    host()->setCurrentPanel(std::make_shared<ZKTStatusLogDialog>(std::move(context)));
}

bool ZKTProgressDialog::isShown() const
{
    return host() && host()->currentPanel().get() == this;
}

// Called for the Escape key, which is easily pressed by accident.
void ZKTProgressDialog::panelCancel()
{
    if (!run_)
        return leave();
    if (!cancel_->isEnabled())   // it is stopping
        return;
    QDialog *const question =
        ask(this, "Stop the conversion?", "Files that are finished are kept.", "Stop", [this](bool accepted) {
            if (accepted)
                leave();
        });
    // The run can finish while the question is open. There is nothing left to stop then, so the
    // question is closed as if it had been declined.
    checkWhileOpen(question, [this, question] {
        if (!run_)
            question->reject();
    });
}

// Workers that are about to finish their file may still do so, and these files count. But a disk that doesn't
// answer must not delay the result.
void ZKTProgressDialog::leave()
{
    // Without a run, the page shows a result, and leaving it just closes it.
    if (!run_)
        return host()->conversionAllDone();
    constexpr int pollMs = 20, maxWaitMs = 3000;
    // Otherwise, the next refresh would overwrite the text below, and could call onAllDone for a
    // run that was cancelled.
    refreshTimer_.stop();
    run_->Cancel();
    main_->setText("Stopping...");
    pause_->setEnabled(false);
    cancel_->setEnabled(false);
    QElapsedTimer clock;
    clock.start();
    auto *const timer = new QTimer(this);
    connect(timer, &QTimer::timeout, this, [this, clock, timer] {
        using Stage = ConversionRun::Stage;
        // The run may have been given away since the last poll, for example because the window was
        // closed. This counts as done, and nothing is shown.
        const Stage stage = run_ ? run_->GetProgress().CurrentStage : Stage::Done;
        // This may copy large files and report errors. Who can't wait closes the window.
        if (stage == Stage::Finishing)
            return main_->setText("Stopping... Writing the last files");
        // Workers get up to 3 seconds, checked every 20 ms. After that, the result is shown with
        // the files finished so far, even if a worker still hangs. The time limit doesn't apply to
        // the finishing stage, which returns above.
        if (stage < Stage::Done && clock.elapsed() < maxWaitMs)
            return;
        timer->stop();
        if (run_)
            showStoppedRun();
    });
    timer->start(pollMs);
}

// Outputs of an earlier run count, too, if this one has continued it. Returns null if there is none.
static const QXFinishedSource::Output *findFinishedOutput(const QXFinishedSource &source)
{
    const auto output = std::ranges::find_if(source.outputs, &QXFinishedSource::Output::isNew);
    return output == source.outputs.end() ? nullptr : &*output;
}

// A new run recognises finished songs, unless older files have the names of the others.
void ZKTProgressDialog::showStoppedRun()
{
    // Read before endRun, since the run isn't available here afterwards.
    const std::vector<QXFinishedSource> sources = run_->GetSources();
    log_ = logOfStoppedRun(*run_, sources, numFiles_, writesFiles_);
    const bool leavesOldFiles = run_->LeavesOldFiles() && std::ranges::any_of(sources, findFinishedOutput);
    // Workers may finish another file after the list above was made. The sources are therefore
    // stored from the background, when all of them have ended.
    endRun([](const ConversionRun &run) { storeStatusLog({}, run.GetSources()); });
    // Without news and without old files that could be confused with new ones, there is nothing to
    // explain.
    if (!log_.hasNews() && !leavesOldFiles)
        return host()->conversionAllDone();
    showLog(log_.hasImportantInfos() || log_.lossyOutputs > 0);
}

static bool hasReplacedSource(const QXFinishedSource &source)
{
    return std::ranges::any_of(source.outputs, [&](const QXFinishedSource::Output &output) {
        return output.isNew && output.path == source.source.urlPerceived();
    });
}

// Gets all values as arguments and uses no dialog, because panelWillClose also calls it from the
// background, when the dialog may no longer exist.
ZKTStatusLogContext ZKTProgressDialog::logOfStoppedRun(const ConversionRun &run,
                                                       const std::vector<QXFinishedSource> &sources,
                                                       size_t numFiles, bool writesFiles)
{
    ZKTStatusLogContext log;
    const ConversionRun::Progress progress = run.GetProgress();
    log.addLogs(run.GetLogs());
    log.addUnconverted(run.GetUnconverted());
    const size_t failed = log.countFailedFiles();
    // There can be more failures than files. The limit keeps the unsigned difference from wrapping
    // around: 5 failures with 3 files give 0 converted ones.
    size_t converted = numFiles - std::min(failed, numFiles);
    // In the first pass, files that haven't failed may simply not have been reached. With 10
    // files, 2 failures and 5 converted, the count is 5 instead of 8, and the summary treats the
    // other 5 as not converted.
    if (progress.Pass == 0)   // some may have been lost since, because their disk was removed
        converted = std::min(converted, progress.FilesConverted);
    XStrList missing;
    if (progress.AddsReplayGainAtEnd)
        missing.Add(MissingReplayGainMessage);
    if (progress.VerifiesAtEnd)
        missing.Add(L"The finished files may not be verified yet, since that is done at the end. Convert "
                    L"them with Test Conversion to check them.");
    if (progress.DeletesSourcesAtEnd)
        missing.Add(L"The sources of the finished files may still exist, since they are deleted at the end.");
    if (progress.MovesFilesAtEnd)
        missing.Add(L"Pictures and other files beside the sources may not have been moved yet, since that is "
                    L"done at the end.");
    if (std::ranges::any_of(sources, hasReplacedSource))
        missing.Add(
            L"The finished files have replaced their originals. \"Re-Convert\" leaves them out, while "
            L"a new conversion would change them again.");
    // The hints are about finished files, so they need at least one, and a run that has not
    // completed its last steps. The entry has no source, because it concerns the whole run.
    if (std::ranges::any_of(sources, findFinishedOutput) && !missing.IsEmpty() &&
        progress.CurrentStage != ConversionRun::Stage::Done)
        log.infos.push_back({.source2 = {}, .entries = missing});
    log.isStopped = true;
    log.summary = "Stopped";
    if (numFiles > 0)   // otherwise, the run only completed an earlier one
        log.summary += ": " + conversionCountText(numFiles, numFiles - converted, log.countIncompleteFiles(),
                                                  writesFiles, countUnsafeFiles(sources));
    // "Re-Convert" then finds that all files are converted, and only adds what they lack.
    if (failed == 0 && progress.CanBeCompletedLater)
        for (const QXFinishedSource &source : sources)
            if (const auto *const output = findFinishedOutput(source))
                log.unconverted.push_back({source.source, output->path, output->settings->encoder});
    return log;
}

// If the window is closed during the conversion, what the user has to know is shown at the next start. The
// process may be killed soon, so it is stored at once, and again when all workers have ended: some may still
// finish their file.
void ZKTProgressDialog::panelWillClose()
{
    if (!run_)
        return;
    // Used now and again in the background, so it captures copies of the members and not the
    // dialog.
    const auto logToStore = [numFiles = numFiles_, writesFiles = writesFiles_, batchProfile = batchProfile_](
                                const ConversionRun &run, const std::vector<QXFinishedSource> &sources) {
        ZKTStatusLogContext log = logOfStoppedRun(run, sources, numFiles, writesFiles);
        // An empty log is stored if the user wouldn't learn anything from it: there is no news,
        // and either everything is converted or no output was finished that a new run could build
        // on.
        if (!log.hasNewsForNextStart() &&
            (log.unconverted.empty() || std::ranges::none_of(sources, findFinishedOutput)))
            log = {};
        log.batchProfile = batchProfile;
        return log;
    };
    const std::vector<QXFinishedSource> sources = run_->GetSources();
    const ZKTStatusLogContext stored = logToStore(*run_, sources);
    storeStatusLog(stored, sources);
    endRun([=](const ConversionRun &run) {
        const std::vector<QXFinishedSource> finished = run.GetSources();
        const ZKTStatusLogContext last = logToStore(run, finished);
        // If the first log had content, it is replaced, so that the user doesn't see the same
        // conversion twice at the next start.
        if (stored.isEmpty())
            storeStatusLog(last, finished);
        else
            replaceStoredStatusLog(stored, last, finished);
    });
}

// Destroying the run waits until the workers have cleaned up, so this happens in the background.
void ZKTProgressDialog::endRun(std::function<void(const ConversionRun &run)> afterwards)
{
    if (!run_)
        return;
    sources_ = run_->GetSources();
    // The sources that this run has replaced are added before the count is taken. They are thus
    // not mistaken for changes by a later conversion when showLog compares the list with
    // replacedBefore_.
    for (const QXFinishedSource &source : sources_)
        if (hasReplacedSource(source))
            replacedOriginals.Add(source.source.urlPerceived());
    replacedBefore_ = replacedOriginals.Count();
    refreshTimer_.stop();
    dockProgress_.invalidate();
    preventSleep_.clear();
    run_->Cancel();
    // The function must be copyable, which a unique_ptr isn't, hence the shared_ptr around it.
    // Moving from run_ leaves it null, and the other methods rely on that.
    runInBackground([run = std::make_shared<std::unique_ptr<ConversionRun>>(std::move(run_)), afterwards] {
        if (afterwards) {
            const KL::noAbortScope untilStored;
            (void)(*run)->Wait();   // it was cancelled
            afterwards(**run);
        }
        // Destroys the run here explicitly. Otherwise, that would happen wherever the last copy of
        // this function is released, which could be the main thread.
        run->reset();
    });
}
