/*
 * Plays a stretch of a disc through one shared player and turns its state into signals. Starting,
 * stopping and pausing go out as queued commands, while seek and volume requests are written
 * straight into the player's shared state. Status and position come back through the range object,
 * which a timer polls until the range has ended. On top of this, one track is chosen from the
 * shown disc and its progress is passed back to the disc's list.
 */
#include "apps/ripper/state/preview.h"

#include "playback/cd_preview.h"
#include "ui/models/main_thread.h"
#include "ui/models/text.h"

#include <deque>

// Commands to the player run in the background, because stopping waits until the drive has finished its
// current command. The queue keeps them in order.
static void queueCommand(std::function<void()> function)
{
    // The queue lock is held briefly, so callers never wait for a running command. The player lock
    // is taken before an entry is removed and held until it has run, so commands keep their order
    // whichever background task comes first.
    static std::mutex queueMutex, playerMutex;
    static std::deque<std::function<void()>> queue;
    const std::lock_guard queueLock(queueMutex);
    queue.push_back(std::move(function));
    runInBackground([] {
        const std::lock_guard playerLock(playerMutex);
        std::unique_lock lock(queueMutex);
        const std::function<void()> next = std::move(queue.front());
        queue.pop_front();
        lock.unlock();
        next();
    });
}

RangePreview::RangePreview()
{
    timer_.setInterval(100);
    connect(&timer_, &QTimer::timeout, this, &RangePreview::poll);
}

RangePreview::~RangePreview()
{
    stopPlayer();
}

void RangePreview::play(const CDDATrackList &disc, uint32_t startLBA, uint32_t endLBA)
{
    stopPlayer();
    range_ = std::make_shared<STCDTrack>();
    range_->StartLBAAddress = startLBA;
    range_->EndLBAAddress = endLBA;
    // poll() takes Idle for the end, so the range must count as queued until the player has taken
    // it over.
    range_->Status = TrackStatus::Queued;
    setVolume(volume_);
    queueCommand([range = range_, drive = disc.driveName(), tocs = disc.metaCDTOCs()] {
        StartCDPreview(drive, range->StartLBAAddress, range->EndLBAAddress, tocs, *range);
    });
    timer_.start();
    Q_EMIT changed();
}

void RangePreview::stopPlayer()
{
    timer_.stop();
    paused_ = false;
    // Emptying range_ here makes isPlaying() false at once, although the player stops later.
    if (range_)
        queueCommand([range = std::exchange(range_, nullptr)] {
            // If this range is no longer playing, the player may have been started by another window.
            if (range->Status == TrackStatus::Playing)
                StopCDPreview();
        });
}

void RangePreview::stop()
{
    if (!isPlaying())
        return;
    stopPlayer();
    Q_EMIT changed();
}

void RangePreview::setPaused(bool paused)
{
    if (isPlaying()) {
        paused_ = paused;
        queueCommand([paused] { SetCDPreviewPaused(paused); });
    }
    Q_EMIT changed();
}

void RangePreview::seek(int percent)
{
    sinceSeek_.start();
    GetCDPreviewState().seekPercent = percent;
}

bool RangePreview::isSeeking() const
{
    return sinceSeek_.isValid() && !sinceSeek_.hasExpired(500);
}

void RangePreview::setVolume(int percent)
{
    volume_ = percent;
    // Requests are negative numbers: 80 is sent as -80. As 0 has no negative, it is sent as -1,
    // while volume_ keeps the 0.
    GetCDPreviewState().volumeExchange = -std::max(percent, 1);
}

int32_t RangePreview::progress() const
{
    return range_ ? range_->PCRipDone.load() : 0;
}

void RangePreview::poll()
{
    // Read this first, because stopPlayer() empties range_.
    const bool hasEnded = range_->Status == TrackStatus::Idle;
    if (hasEnded)
        stopPlayer();
    Q_EMIT changed();
    if (const XStr error = hasEnded ? TakeCDPreviewError() : XStr(); !error.IsEmpty())
        Q_EMIT failed(toQ(error));
}

TrackPreview::TrackPreview(ShownDisc &disc) : disc_(disc)
{
    connect(this, &RangePreview::changed, this, &TrackPreview::showProgress);
    connect(&disc, &ShownDisc::trackListAboutToChange, this, [this] {
        // Forget the track before stopping; otherwise the signal from stop() would make
        // showProgress() update it.
        track_.reset();
        stop();
    });
}

void TrackPreview::showProgress()
{
    if (track_)
        disc_.showPlaying(*track_, isPlaying() ? std::optional(progress()) : std::nullopt);
}

void TrackPreview::playTrack(size_t index)
{
    // This must precede the new index, so that the old track loses its progress display.
    stop();
    track_ = index;
    selection_ = disc_.selectedTracks();
    const CDDATrack &track = *disc_.tracks()[index].record;
    play(*disc_.trackList(), track.startLBA(), track.endLBA());
}

void TrackPreview::playSelected()
{
    for (const std::vector<size_t> &tracks : {disc_.selectedTracks(), disc_.audioTracks()})
        for (const size_t index : tracks)
            if (disc_.tracks()[index].isAudio)
                return playTrack(index);
}

void TrackPreview::playNext(int step)
{
    if (!track_)
        return playSelected();
    const std::vector<size_t> audio = disc_.audioTracks();
    const auto place = std::ranges::find(audio, *track_) - audio.begin();
    // Adding the size keeps the sum from going negative: with 5 tracks, -1 from place 0 gives 4,
    // and 1 from place 4 gives 0.
    playTrack(audio[static_cast<size_t>(place + step + std::ssize(audio)) % audio.size()]);
}
