/*
 * Runs the encode jobs of the queued tracks and limits how many work at once. The constructor
 * prepares one batch per encoder and resets the outputs; Start waits until enough slots are free,
 * then creates a job for each output of the track. Poll updates the progress, removes tracks that
 * are both read and encoded, and frees their slots through FinishTrack, so waiting here means
 * calling Poll again and again. When the rip is cut short, StopAll ends the jobs instead.
 */
#include "cdrip/encoding/encode_jobs.h"

#include "core/threads/waits.h"

#include <algorithm>

static constexpr double PollSeconds = 0.025;

bool EncodeJobs::TrackJobs::AreAllFinished() const
{
    return std::ranges::all_of(Jobs, &clCPUEncoder::IsFinished);
}

bool EncodeJobs::TrackJobs::AreAllComplete() const
{
    // A job that kept the earlier file was stopped on purpose and counts as complete.
    return std::ranges::all_of(
        Jobs, [](const clCPUEncoder &job) { return job.HasSucceeded() || job.KeepsEarlierFile(); });
}

// Returns whether existing files may belong to the album. A file that is to be replaced does if its track
// fails.
static bool MayHaveEarlierFiles(const RipContext &rip, size_t encoderIndex)
{
    return std::ranges::any_of(rip.Tracks,
                               [=](const STCDTrack *track) {
                                   return std::ranges::any_of(track->lstEarlierOutputs,
                                                              [=](const STEarlierOutput &earlier) {
                                                                  return earlier.IsInAlbum(encoderIndex);
                                                              });
                               }) ||
           std::ranges::any_of(rip.Queue, [=](const STCDTrack *track) {
               return std::ranges::any_of(track->lstTrackEncoders, [=](const STTrackEncoder &output) {
                   return output.EncoderIndex == encoderIndex && output.HasRemainingFile();
               });
           });
}

// An image also contains the audio before track 1, unless that is ripped as a track of its own.
static uint32_t CountGapFrames(const RipContext &rip, const STCDTrack &track, const STTrackEncoder &output)
{
    // If track 0 is queued for the same encoder, its audio gets an output of its own and the image
    // a gap of 0.
    const bool isTrack = std::ranges::any_of(rip.Queue, [&](const STCDTrack *other) {
        return other->TrackNumber == 0 && std::ranges::count(other->lstTrackEncoders, output.EncoderIndex,
                                                             &STTrackEncoder::EncoderIndex) > 0;
    });
    return output.IsCueImage() && !isTrack ? track.GapFrames : 0;
}

EncodeJobs::EncodeJobs(const RipContext &rip) : rip_(rip)
{
    for (STCDTrack *track : rip.Queue) {
        for (STTrackEncoder &output : track->lstTrackEncoders) {
            // Outputs with the same EncoderIndex share a batch: 10 tracks with 2 encoders make 20
            // outputs but 2 batches, and Begin runs for the first output of each batch.
            const auto [batch, isNew] = batches_.try_emplace(output.EncoderIndex);
            if (isNew) {
                batch->second.BatchLevel = true;
                batch->second.HasEarlierFiles = MayHaveEarlierFiles(rip, output.EncoderIndex);
                // End reports a missing folder.
                (void)batch->second.Begin(output.DSPEffects, output.Encoder, output.EncoderArgs);
            }
            output.WorkerEffects =
                batch->second.PrepareDSPChain(output.DSPEffects, output.Encoder, output.EncoderArgs);
            output.TemporaryName.Clear();
            output.GapFrames = CountGapFrames(rip, *track, output);
            output.HasFile = false;
            output.IsComplete = false;
            output.KeepsEarlierFile = output.WasBetterInImage = false;
        }
    }
    const size_t processors = std::min(std::thread::hardware_concurrency(), 16u);
    // At least two tracks fit, so one can be encoded while the next is read. Three encoders on 4
    // processors give max(6, 4) = 6 slots. hardware_concurrency may return 0, which the first term
    // covers.
    slotIsTaken_.resize(std::max(2 * std::max<size_t>(batches_.size(), 1), processors));
}

EncodeJobs::TrackJobs &EncodeJobs::Start(size_t queueIndex)
{
    const auto pollForRoom = [this] {
        Poll();
        // This many free slots are enough for a track with one output per encoder; the search for
        // slots below relies on it.
        return std::ranges::count(slotIsTaken_, false) >= std::ssize(batches_);
    };
    if (!pollForRoom())
        rip_.Debug(L"Waiting for free CPU slot");
    while (!pollForRoom())
        KL::abortableSleep(PollSeconds);
    KL::checkAbort();

    STCDTrack &record = *rip_.Queue[queueIndex];
    TrackJobs &track = running_.emplace_back(TrackJobs{record});
    for (size_t i = 0; i < record.lstTrackEncoders.size(); ++i) {
        const auto slot = std::find(slotIsTaken_.begin(), slotIsTaken_.end(), false);
        *slot = true;
        track.Slots.push_back(slot - slotIsTaken_.begin());
        const clsBatchConversion &batch = batches_.at(record.lstTrackEncoders[i].EncoderIndex);
        track.Jobs.emplace_back(rip_, queueIndex, i, batch.BatchID);
        // Comes after the job's constructor, which creates the temporary file, so that
        // TemporaryName belongs to this rip.
        rip_.Journal.Add(record, record.lstTrackEncoders[i], rip_.NewFolders, batch.AddsReplayGainAtEnd());
        if (const XStr &path = record.lstTrackEncoders[i].TemporaryName; !path.IsEmpty())
            rip_.Folders.Watch(GetParentFolder(path));
    }
    const auto count = static_cast<int32_t>(track.Jobs.size());
    const bool showsSlot = count == 1 && std::thread::hardware_concurrency() > 1;
    // Three jobs are shown as -3, a single job in slot 0 as 1, and a single job on one processor
    // as 0.
    record.Update(record.EncodingOnCPU, count > 1   ? -count
                                        : showsSlot ? static_cast<int32_t>(track.Slots[0]) + 1
                                                    : 0);
    return track;
}

void EncodeJobs::Poll()
{
    running_.remove_if([this](TrackJobs &track) {
        // Read before ShowProgress, so that a track is removed with its final percentage. A track
        // stays in the list while IsBeingRead is set, even if its jobs have failed early.
        const bool isOver = !track.IsBeingRead && track.AreAllFinished();
        ShowProgress(track);
        if (isOver)
            FinishTrack(track);
        return isOver;
    });
}

void EncodeJobs::ShowProgress(TrackJobs &track) const
{
    int32_t sum = 0;
    for (const clCPUEncoder &job : track.Jobs)
        sum += job.PercentDone();
    // Jobs at 100 and 50 give 75; without jobs, the sum of 0 is divided by 1.
    const int32_t percent = sum / std::max(static_cast<int32_t>(track.Jobs.size()), 1);
    if (percent != track.Record.PCEncodeDone)
        rip_.Debug(XStr::Printf(L"Encoding %i%% done", percent));
    track.Record.Update(track.Record.PCEncodeDone, percent);
}

// Successful outputs are kept even when another output of the same track has failed.
void EncodeJobs::FinishTrack(TrackJobs &track)
{
    // Slots are freed before WasAccepted is checked, since a rejected track has used them too.
    for (const size_t slot : track.Slots)
        slotIsTaken_[slot] = false;
    if (!track.WasAccepted)
        return;
    // A track that was complete when the user cancelled the rip is kept, too.
    if (track.AreAllComplete())
        track.Record.Update(track.Record.Status, TrackStatus::Complete);
    else
        track.Record.AdvanceStatus(TrackStatus::Error);
    auto output = track.Record.lstTrackEncoders.begin();
    // Start created the jobs in the order of the outputs, so both lists advance together.
    for (const clCPUEncoder &job : track.Jobs)
        output++->IsComplete = job.HasSucceeded() && track.Record.Status != TrackStatus::Cancelling;
}

void EncodeJobs::WaitForAll()
{
    for (Poll(); !running_.empty(); Poll())
        KL::abortableSleep(PollSeconds);
}

// All jobs are stopped before the first is waited for, so that they end together. While the drive was busy,
// some may have succeeded without a call of Poll.
void EncodeJobs::StopAll()
{
    for (TrackJobs &track : running_)
        std::ranges::for_each(track.Jobs, &clCPUEncoder::Stop);
    for (TrackJobs &track : running_) {
        std::ranges::for_each(track.Jobs, &clCPUEncoder::WaitUntilFinished);
        if (track.AreAllComplete())
            FinishTrack(track);
    }
    // Destroying the jobs adds their messages to the status log.
    running_.clear();
}
