/*
 * Takes the rip of a window from the press of the button to the final report. beginRipping,
 * planSongs, askAboutExistingFiles, checkDisc and startThread follow one another, with the slow
 * checks in the background. Then poll shows the progress until complete or onClose. A job ends
 * through endJob, which releases what the window holds in the state shared by all windows.
 * Callbacks that return to the worker keep a weak pointer to the job and give up if it has ended.
 * A power action waits until no window has a request left.
 */
#include "apps/ripper/state/rip/worker.h"

#include "apps/ripper/state/rip/plan.h"
#include "cdrip/disc/drive_list_watcher.h"
#include "cdrip/rip_thread.h"
#include "core/app_log.h"
#include "core/application.h"
#include "core/threads/abort.h"
#include "core/threads/threads.h"
#include "ui/models/desktop_services.h"
#include "ui/models/main_thread.h"
#include "ui/models/power_choices.h"
#include "ui/models/text.h"

#include <algorithm>

namespace
{

// These are shared by all windows.
int requestCount = 0;
std::optional<PowerAction> pendingPowerAction;
bool wasActionRequested = false;   // since the last rip began
// An entry lasts from the end of the planning until endJob. planSongs reads the job of each worker
// listed here, so an entry must not outlive its job_.
std::map<const CDRipperWorker *, std::vector<SongBeingRipped>> songsBeingRipped;
const CDRipperWorker *planningWorker = nullptr;   // only one at a time, since it must know the others' songs

QString passName(TrackStatus status)
{
    switch (status) {
    case TrackStatus::FirstPass:
        return " [pass 1]";
    case TrackStatus::SecondPass:
        return " [pass 2]";
    case TrackStatus::UltraPasses:
        return " [ultra secure]";
    default:
        return {};
    }
}

bool hasOtherNames(const CDDATrackList &disc)
{
    return std::ranges::any_of(disc.statusInfos, &STErrorInfo::HasOtherName);
}

bool hasSkippedTracks(const CDDATrackList &disc)
{
    return std::ranges::any_of(disc.statusInfos, &STErrorInfo::WasSkipped);
}

bool hasKeptFiles(const CDDATrackList &disc)
{
    return std::ranges::any_of(disc.statusInfos, &STErrorInfo::KeptEarlierFile);
}

// Errors of this rip are reported as such.
bool hasFaultyFiles(const CDDATrackList &disc)
{
    return std::ranges::any_of(disc.trackRecords(),
                               [](const STCDTrack *track) { return track->GetRipResult().IsUnreliable(); });
}

// Returns an empty text if there are none.
QString describeDifferentTracks(const CDDATrackList &disc)
{
    const auto count = std::ranges::count_if(
        disc.trackRecords(), [](const STCDTrack *track) { return track->GetRipResult().IsDoubtful(); });
    return count == 0 ? QString()
                      : QString(count == 1 ? "%1 track differs from the rips in Corrivex"
                                           : "%1 tracks differ from the rips in Corrivex")
                            .arg(count);
}

}   // namespace

// Exists from the press of the Rip button to the end of the rip.
struct CDRipperWorker::Request {
    Request() { ++requestCount; }
    ~Request()
    {
        // A request that was cancelled, or never got as far as complete(), also drops an action
        // that the rip of another window has left waiting.
        --requestCount;
        if (!isDone)
            pendingPowerAction.reset();
    }
    Request(const Request &) = delete;
    Request &operator=(const Request &) = delete;

    bool isDone = false;
};

struct CDRipperWorker::Job {
    explicit Job(CDRipperProfile rippingProfile) : profile(std::move(rippingProfile)) {}

    void keepMessages() const   // for the status log
    {
        disc->statusErrors = withOutputs(status.GetErrors());
        disc->statusInfos = withOutputs(status.GetInformation());
    }

    // A message about reading a track concerns all its outputs.
    std::vector<STErrorInfo> withOutputs(std::vector<STErrorInfo> messages) const
    {
        // entry.userData is the index of the track in trackRecords(). If two encoders are checked
        // for a track, a read error on it gets both paths.
        for (STErrorInfo &message : messages)
            for (const ZKTCheckFileNamesEntry &entry : names->entries)
                if (entry.checked && message.Destination.IsEmpty() &&
                    message.Source == disc->trackRecords()[entry.userData]->Name())
                    message.Outputs.Add(entry.destination);
        return messages;
    }

    CDRipperProfile profile;
    std::shared_ptr<Request> request;
    CDDATrackList::Pointer disc;
    std::vector<PlannedTrack> tracks;
    std::shared_ptr<ZKTCheckFilenamesState> names = std::make_shared<ZKTCheckFilenamesState>();
    bool isThreadStarted = false;
    bool isCancelled = false;   // by the user
    int64_t faultyTracks = 0;   // those whose marks are stored
    frmMain status;
    clTrdRip thread;   // must be the last member, since the thread uses the others until it ends
};

CDRipperWorker::CDRipperWorker(ShownDisc &disc, RipperPrompts &prompts) : disc_(disc), prompts_(prompts)
{
    timer_.setInterval(200);
    connect(&timer_, &QTimer::timeout, this, &CDRipperWorker::poll);
}

CDRipperWorker::~CDRipperWorker()
{
    // onClose ends the job, which emits rippingChanged. The receivers must not be called while
    // this object is being destroyed.
    blockSignals(true);
    onClose();
}

std::shared_ptr<void> CDRipperWorker::expectRip()
{
    // request_ is weak, so the caller has to keep the returned pointer for the request to count.
    // beginRipping calls this again and joins a request that is still held, so that one rip counts
    // once.
    std::shared_ptr<Request> request = request_.lock();
    if (!request)
        request_ = request = std::make_shared<Request>();
    return request;
}

void CDRipperWorker::beginRipping(const CDRipperProfile &profile)
{
    std::vector<PlannedTrack> tracks;
    for (const size_t index : disc_.audioTracks())
        tracks.push_back({index, disc_.tracks()[index].number, disc_.tracks()[index].checked,
                          disc_.infoForNaming(index), disc_.infoForNaming(index, false)});
    std::vector<ZKTMultiEncEntry> outputs = profile.outputs();
    if (!profile.encoder())
        return prompts_.showMessage("Encoder not found: " + toQ(profile.encoderName()), 0);
    if (outputs.empty())
        return prompts_.showMessage("Multi Encoder not configured.", 0);

    job_ = std::make_shared<Job>(profile);
    job_->request = std::static_pointer_cast<Request>(expectRip());
    job_->disc = disc_.trackList();
    job_->names->encoders = std::move(outputs);
    job_->names->mayMeetOtherFiles =
        !disc_.hasAlbumOrArtist() || job_->disc->isMetaBlank() || job_->disc->ripAsOne();
    job_->tracks = std::move(tracks);
    poll();
    Q_EMIT rippingChanged();
    // Unfinished files on a card that was pulled out would take the space that this rip needs.
    prompts_.recoverInterruptedRips([this, job = std::weak_ptr(job_)] {
        if (!job.expired())   // otherwise, the worker may not exist any more
            planSongs();
    });
}

void CDRipperWorker::planSongs()
{
    // Planning takes turns, so that each plan sees the songs of the windows before it. A timer is
    // used instead of a waiting loop, which would block the main thread that the other window
    // needs to finish its planning.
    if (planningWorker) {
        constexpr int retryMs = 50;
        QTimer::singleShot(retryMs, this, [this, job = std::weak_ptr(job_)] {
            if (job_ && job.lock() == job_)
                planSongs();
        });
        return;
    }
    planningWorker = this;
    for (PlannedTrack &track : job_->tracks)
        track.rippedFiles = job_->disc->rippedFilesOf(*job_->disc->tracks()[track.index]);
    std::vector<SongBeingRipped> ofOtherWindows;
    for (const auto &[worker, songs] : songsBeingRipped)
        for (SongBeingRipped song : songs) {
            song.IsOfSameDisc = worker->job_->disc->isSameDisc(*job_->disc);
            ofOtherWindows.push_back(std::move(song));
        }
    runCheck([names = job_->names, tracks = job_->tracks, ofOtherWindows,
              disc = job_->disc->discRecord()] { return planOutputs(*names, tracks, disc, ofOtherWindows); },
             &CDRipperWorker::askAboutExistingFiles);
}

// Runs the check in the background, and then the next step unless the job has been cancelled. A problem can
// be found long after the user has clicked, so its message stays.
void CDRipperWorker::runCheck(std::function<XStr()> findProblem, Step next)
{
    runInBackground(this, [this, findProblem, next, job = std::weak_ptr(job_)] {
        XStr problem = L"The rip could not be prepared.";   // if the check throws
        RunGuarded([&] { problem = findProblem(); });
        return [this, next, job, problem] {
            if (!job_ || job.lock() != job_)
                return;
            if (problem.IsEmpty())
                return (this->*next)();
            endJob();
            prompts_.showMessage(toQ(problem), 0);
        };
    });
}

void CDRipperWorker::askAboutExistingFiles()
{
    const ZKTCheckFilenamesState &names = *job_->names;
    // Both steps happen in one go on the main thread. Other windows can plan from now on, even
    // while the question below is open, and find these songs in the list.
    songsBeingRipped[this] = listSongs(names, job_->tracks);
    planningWorker = nullptr;
    if (names.alreadyExists.empty() && names.repeatedDiscNumber == 0 && names.encodersMixingDiscs.empty() &&
        names.dividedAlbums.empty() && names.formerFolder.IsEmpty())
        return checkDisc();
    // The timer starts with the thread, so it can't replace this text while the question is open.
    progressText_ = "Waiting for your answer...";
    Q_EMIT progressChanged();
    // The worker destroys its job. If the job has expired, the worker may not exist any more.
    prompts_.askAboutExistingFiles(job_->names, [this, job = std::weak_ptr(job_)](bool start) {
        if (job.expired())
            return;
        if (!start || job_->names->numItemsChecked() == 0)
            return endJob();
        poll();
        checkDisc();
    });
}

// The user may have changed the disc while a question was open.
void CDRipperWorker::checkDisc()
{
    runCheck(
        [disc = job_->disc] {
            return disc->isStillPresent() ? XStr()
                                          : L"The disc has been removed or exchanged. Nothing was ripped.";
        },
        &CDRipperWorker::startThread);
}

// Returns a reference, so the caller can change or clear the choice in place. While this window is
// idle and an action waits for other windows, that is the waiting one. Otherwise it is the choice
// for the present or next rip of this window.
std::optional<PowerAction> &CDRipperWorker::actionAfterRipping()
{
    return pendingPowerAction && !isRipping() ? pendingPowerAction : optAfterRipping;
}

bool CDRipperWorker::isActionRequested()
{
    return wasActionRequested || pendingPowerAction;
}

void CDRipperWorker::startThread()
{
    Job &job = *job_;
    wasActionRequested = false;
    queueTracks(*job.names, *job.disc);
    // Listed again, because the user may have unchecked entries since the first list was made.
    songsBeingRipped[this] = listSongs(*job.names, job.tracks);
    job.status.m_currentDiscUnique = disc_.discUnique();
    job.status._activeProfile = job.profile.profileName();
    // complete() releases the job and with it the thread object, so it must not run within the
    // callback of that thread. It is posted to the main thread, and dropped if the job has ended
    // in the meantime, as after onClose.
    job.thread.OnFinished = [this, post = MainThreadPoster(this),
                             running = std::weak_ptr(job_)](bool aborted) {
        post([this, running, aborted] {
            if (job_ && running.lock() == job_)
                complete(aborted);
        });
    };
    job.isThreadStarted = true;
    job.thread.Rip(job.disc->driveName(), job.disc->trackRecords(), job.disc->discRecord(), job.status);
    preventSleep_ = std::make_unique<ZKTPreventSleep>();
    job.disc->CVDiscStatus = CVStatus::Unknown;   // the row of totals then shows the results instead
    timer_.start();
    poll();
}

void CDRipperWorker::poll()
{
    disc_.refreshRipState();
    // The count is stored at every poll, but the faults are saved when it grows during the rip. If
    // it goes from 1 to 2, saveFaults runs once, since the next poll compares 2 with 2. The poll
    // in beginRipping just notes the count, so that older faults cause no saving.
    const int64_t faultyTracks = std::ranges::count_if(job_->disc->tracks(), &CDDATrack::ripInaccurate);
    if (std::exchange(job_->faultyTracks, faultyTracks) < faultyTracks && job_->isThreadStarted)
        disc_.saveFaults();
    const auto currentTrack = std::ranges::find_if(disc_.tracks(), IsBeingRead, &TrackInfo::status);
    if (currentTrack != disc_.tracks().end()) {
        // With an offset of 10, track 3 in its first pass gives "Ripping track 13 [pass 1]".
        progressText_ = QString("Ripping track %1").arg(currentTrack->number + disc_.trackNumberOffset()) +
                        passName(currentTrack->status);
        progressPercent_ = currentTrack->ripDone & RipProgress::PercentMask;
    } else {
        const XStr message = job_->status.GetStatusMessage();
        progressText_ = message.IsEmpty() ? "Working..." : toQ(message);
        progressPercent_.reset();
    }
    Q_EMIT progressChanged();
}

void CDRipperWorker::cancelRip()
{
    if (!job_)
        return;
    // The user is present and does not expect the computer to shut down.
    optAfterRipping.reset();
    if (!job_->isThreadStarted)
        return endJob();
    // This makes complete() leave the request undone and send no notification of the abort. The
    // job ends later, when the thread reports that it has finished.
    job_->isCancelled = true;
    job_->thread.Cancel();
    poll();
}

void CDRipperWorker::skipToNextTrack()
{
    if (job_ && job_->isThreadStarted)
        job_->thread.SkipTrack();
}

void CDRipperWorker::onClose(const std::function<void(const CDDATrackList &)> &storeMessages)
{
    if (!job_)
        return;
    if (job_->isThreadStarted) {
        job_->thread.Cancel();
        job_->keepMessages();
        if (storeMessages)
            storeMessages(*job_->disc);
        // Waits for the thread in the background, so that closing is not held up. This holds the
        // job but not the worker, which may be gone by then. complete() does not run any more,
        // since endJob clears job_, so the results are saved here.
        runInBackground([job = job_, storeMessages] {
            job->thread.Join();
            const KL::noAbortScope alsoWhenClosing;
            ShownDisc::saveRipped(*job->disc, job->names->encoders);
            job->keepMessages();
            if (storeMessages)
                storeMessages(*job->disc);
        });
    }
    endJob();
}

void CDRipperWorker::endJob()
{
    timer_.stop();
    songsBeingRipped.erase(this);
    if (planningWorker == this)
        planningWorker = nullptr;
    job_->request.reset();   // the job itself may still be ending in the background
    job_.reset();
    preventSleep_.reset();
    Q_EMIT rippingChanged();
    // A request also counts while its rip is only expected, so the action waits for a window whose
    // Rip button was pressed but whose job does not exist yet.
    if (requestCount == 0)
        runAfterRipAction();
}

void CDRipperWorker::complete(bool aborted)
{
    job_->keepMessages();
    // Must be set before endJob releases the request, whose destructor would otherwise clear the
    // action set below. An abort by an error counts as done too, so it leaves the waiting action
    // of another window in place.
    job_->request->isDone = !job_->isCancelled;
    const CDDATrackList::Pointer disc = lastRippedDisc_ = job_->disc;
    // The choice holds for one rip. It is taken even if this one was aborted, so that the next rip
    // does not inherit it.
    const std::optional<PowerAction> action = std::exchange(optAfterRipping, std::nullopt);
    disc_.refreshRipState();
    disc_.updateFixedMetaValues();
    disc_.onRipped(job_->names->encoders);
    disc_.saveMeta();
    Q_EMIT ripped();
    const bool isEjected = !aborted && shouldEject(job_->profile.queryUInt(L"EjectAfterRip"), *disc);
    if (isEjected) {
        AppLogWrite("Ejecting disc after ripping\n");
        ZKTDriveListWatcher2::sharedInstance()->eject(disc->driveName(), disc);
    }
    if (!aborted && action)
        pendingPowerAction = action;
    // There is no notification if the user's cancelling ended the rip. An abort by an error, or a
    // rip that finished in spite of the cancelling, is still reported.
    if (!aborted || !job_->isCancelled) {
        const char *const lacking =
            disc->isMetaBlank() ? "completed without titles" : "completed without the cover";
        const QString different = describeDifferentTracks(*disc);
        QString unverified;
        for (const STErrorInfo &information : disc->statusInfos)
            if (!information.WhyUnverified.IsEmpty())
                unverified = toQ(information.WhyUnverified);
        // The first condition that holds decides, so their order matters. A rip with one error and
        // two skipped tracks is reported as "completed with errors".
        const QString result = aborted                       ? "was stopped by an error"
                               : !disc->statusErrors.empty() ? "completed with errors"
                               : hasSkippedTracks(*disc) || lacksTrack(*disc)
                                   ? "completed with skipped tracks"
                               : !savesFiles(job_->names->encoders) ? "completed, but nothing was saved"
                               : !disc->lookupFailure().IsEmpty()   ? lacking
                               : hasOtherNames(*disc)               ? "completed with other file names"
                               : hasKeptFiles(*disc)                ? "completed, but kept earlier files"
                               : hasFaultyFiles(*disc) ? "completed, but an earlier file may have faults"
                               : !different.isEmpty()  ? "completed, but " + different
                               : !unverified.isEmpty() ? "completed, but not verified: " + unverified
                                                       : "completed successfully";
        postNotification(toQ(GetAppName()), QString("Ripping %1.").arg(result));
    }
    endJob();
    showStatusReport(*disc, aborted, isEjected);
}

void CDRipperWorker::runAfterRipAction()
{
    const auto action = std::exchange(pendingPowerAction, std::nullopt);
    // Keeps isActionRequested() true after the pending action has been taken, until startThread
    // resets it.
    wasActionRequested = wasActionRequested || action;
    if (action)
        requestPowerAction(*action, this, [this, action](bool done) {
            if (!done)
                prompts_.showMessage(
                    QString("\"%1\" was not carried out. The system refused, or could not be reached.")
                        .arg(std::ranges::find(PowerChoices, action, &PowerChoice::action)->plainTitle()),
                    0);
        });
}

void CDRipperWorker::showStatusReport(const CDDATrackList &disc, bool aborted, bool isEjected)
{
    // After an abort, a failed lookup or a skipped track is not enough to open the log as a
    // problem. Errors, other file names and kept files still are.
    const bool lacksMetadata = !aborted && !disc.lookupFailure().IsEmpty();
    // The user may have skipped a track long ago, and has to know which one is missing.
    const bool isImportant = !disc.statusErrors.empty() || lacksMetadata || hasOtherNames(disc) ||
                             hasKeptFiles(disc) || (!aborted && hasSkippedTracks(disc));
    if ((isImportant && !XRegistry::GetDWORD(noErrorLogSetting)) ||
        (!disc.statusInfos.empty() && XRegistry::GetDWORD(infoLogSetting)))
        prompts_.showStatusLog(disc, isEjected);
}
