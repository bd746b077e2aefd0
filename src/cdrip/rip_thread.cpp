#include "cdrip/rip_thread.h"

#include "cdrip/disc_rip.h"
#include "core/clock.h"
#include "core/files/emptied_folders.h"
#include "core/files/files.h"

#include <algorithm>

static bool IsInactive(TrackStatus status)
{
    return status == TrackStatus::Idle || status == TrackStatus::Complete || status == TrackStatus::Error;
}

// Changes the status of a track that is queued or in progress.
static bool Interrupt(STCDTrack &track, TrackStatus next)
{
    for (TrackStatus status = track.Status; !IsInactive(status);) {
        if (track.Status.compare_exchange_weak(status, next)) {
            track.StatusChanged = true;
            return true;
        }
    }
    return false;
}

// Whether the track was skipped or cancelled, and is as the previous rip has left it: with its file, or
// failed.
static bool KeepsEarlierResults(const STCDTrack &track)
{
    return track.Status == TrackStatus::Idle && !track.WasLeftOut() && !track.EarlierResults.Tags.empty() &&
           std::ranges::none_of(track.lstTrackEncoders, &STTrackEncoder::WasWritten) &&
           (track.EarlierResults.Contains(L"_RipError") || track.EarlierRips.empty() ||
            track.EarlierRips[0].Path.IsEmpty() || FileExists(track.EarlierRips[0].Path));
}

// Whether the old file of an output is as an earlier rip has left it, which found no fault.
static bool HasGoodFile(const STCDTrack &track, const STTrackEncoder &output)
{
    const auto file = std::ranges::find(track.EarlierRips, output.RemainingFile(), &RippedFile::Path);
    return output.IsEarlierFileUnchanged && file != track.EarlierRips.end() &&
           !ParseRipResultText(file->Result.value_or(XStr())).IsUnreliable();
}

// Called before earlier results are restored, since those can be about another format.
static void FindMissingOutputs(STCDTrack &track)
{
    const bool hasFailed = track.Status == TrackStatus::Error;
    for (STTrackEncoder &output : track.lstTrackEncoders)
        output.IsMissing =
            !output.IsComplete && !output.KeepsEarlierFile &&
            (hasFailed ? !HasGoodFile(track, output) : track.WasLeftOut() && !output.HasRemainingFile());
}

// The stored mark of a failed track is about its files, which can all be there from an earlier rip.
static void MarkFailure(STCDTrack &track)
{
    const bool lacksFile = std::ranges::any_of(track.lstTrackEncoders, &STTrackEncoder::IsMissing);
    // What was read says nothing about a file that does not exist.
    if (std::ranges::none_of(track.lstTrackEncoders, &STTrackEncoder::WasWritten))
        track.ShowMissing(lacksFile ? L"1" : L"");
    else if (lacksFile)
        track.MetaData.SetValue(L"_RipError", L"1");
    else
        track.MetaData.Edit([](NTag &tags) { tags.RemoveByName(L"_RipError"); });
}

// Lists the old files of a track that has failed, or was skipped or cancelled: they still belong to the
// ripped ones.
static void AddKeptOutputs(STCDTrack &track)
{
    for (const STTrackEncoder &output : track.lstTrackEncoders)
        if (track.Status != TrackStatus::Complete && !output.WasWritten() && output.HasRemainingFile())
            track.lstEarlierOutputs.push_back({output.RemainingFile(), output.EncoderIndex});
}

static XStrList ListOutputs(const std::vector<STCDTrack *> &tracks)
{
    XStrList paths;
    for (const STCDTrack *track : tracks)
        for (const STTrackEncoder &output : track->lstTrackEncoders)
            paths.Add(output.OutputName);
    return paths;
}

void clTrdRip::Rip(const XStr &driveName, const std::vector<STCDTrack *> &tracks, const DiscRecord &disc,
                   frmMain &status, const XStr &logText)
{
    Abort();
    RippingThread.join();
    aborter_.reset();
    quit_.emplace(L"qxevt-quitrip-");
    RippingSpeed = 0;
    RipElapsedTime = 0;
    queued_.clear();
    std::ranges::copy_if(tracks, std::back_inserter(queued_),
                         [](const STCDTrack *track) { return track->Status == TrackStatus::Queued; });
    RippingThread.start([=, this, queue = queued_, &status] {
        bool completed = queue.empty();
        RunGuarded([&] {
            const KL::abortScope untilCancelled(aborter_);   // throws if that was before the rip began
            if (!queue.empty()) {
                const RipContext rip{CDDADrive(driveName),
                                     disc.TOCs,
                                     disc.UPC,
                                     tracks,
                                     queue,
                                     status,
                                     quit_->Name(),
                                     FindMissingFolders(ListOutputs(queue))};
                RipElapsedTime = GetTickCountMs();
                completed = DiscRip(rip, logText, RippingSpeed).Run();
                RemoveUnusedFolders(rip.NewFolders);
            }
        });
        const bool hasFiles = std::ranges::any_of(
            queue, [](const STCDTrack *track) { return track->Status == TrackStatus::Complete; });
        for (STCDTrack *track : queue) {
            if (Interrupt(*track, TrackStatus::Idle)) {
                track->RemoveRipResults();
                // Otherwise, the disc would seem to be complete when it returns.
                if (hasFiles &&
                    !std::ranges::all_of(track->lstTrackEncoders, &STTrackEncoder::HasRemainingFile))
                    track->MarkLeftOut(STCDTrack::Cancelled);
            }
            FindMissingOutputs(*track);
            if (track->Status == TrackStatus::Error)
                MarkFailure(*track);
            AddKeptOutputs(*track);
            if (KeepsEarlierResults(*track))
                track->RestoreRipResults(track->EarlierResults);
        }
        if (OnFinished)
            OnFinished(!completed);
    });
}

void clTrdRip::Cancel()
{
    for (STCDTrack *track : queued_)
        if (Interrupt(*track, TrackStatus::Cancelling))
            track->ThisTrackUserCancelled = true;
    Abort();
}

void clTrdRip::Abort()
{
    aborter_.set();
    if (quit_)
        quit_->Set();
}

void clTrdRip::SkipTrack()
{
    const auto track =
        std::ranges::find_if(queued_, [](const STCDTrack *t) { return IsBeingRead(t->Status); });
    if (track != queued_.end())
        (*track)->Update((*track)->ThisTrackUserCancelled, true);
}
