/*
 * Brings the outputs of a rip to their final state after the last encode job. MoveRippedFiles
 * gives the outputs their final names, and FinishBatch then runs the further passes over those
 * files and ends the batch of one encoder; after a stop, AbandonBatch cleans up instead. The steps
 * share the state in each STTrackEncoder: a failure clears IsComplete, and ListFiles hands the
 * result to the next step. Messages are collected per output or batch and passed to the rip
 * together.
 */
#include "cdrip/finishing.h"

#include "cdrip/encoding/output_files.h"
#include "cdrip/encoding/rip_tags.h"
#include "conversion/run.h"
#include "core/files/creation_error.h"
#include "engine/no_file.h"
#include "engine/queries/media_file_info.h"
#include "engine/queries/report_recorder.h"
#include "tasks/cue/collected_track.h"
#include "tasks/cue/cue_image_path.h"

#include <algorithm>
#include <utility>

namespace
{

// Calls the function with each output of this encoder, and with its track.
template <class Function>
void ForEachOutput(const RipContext &rip, size_t encoderIndex, Function function)
{
    for (STCDTrack *track : rip.Queue)
        for (STTrackEncoder &output : track->lstTrackEncoders)
            if (output.EncoderIndex == encoderIndex)
                function(*track, output);
}

// Only a track with the status Complete becomes Error, so one that was cancelled or has failed
// before keeps its status. The cleared IsComplete makes ListFile report the output with
// conversionhaderrors.
void MarkFailed(STCDTrack &track, STTrackEncoder &output)
{
    output.IsComplete = false;
    if (track.Status == TrackStatus::Complete)
        track.Update(track.Status, TrackStatus::Error);
}

// Keeps a finished file that could not be moved, and returns the message that says where.
XStr KeepOutput(STTrackEncoder &output)
{
    output.TemporaryName = KeepAfterExit(output.TemporaryName);
    return L"The ripped file was kept as '" + output.TemporaryName + L"'.";
}

// Settles one output: deletes an unfinished temporary file, or moves a complete one and saves its
// cover. Errors and information are gathered under the wanted name and reported once at the end.
void MoveOutput(const RipContext &rip, size_t queueIndex, size_t outputIndex)
{
    STCDTrack &track = *rip.Queue[queueIndex];
    STTrackEncoder &output = track.lstTrackEncoders[outputIndex];
    if (track.Status == TrackStatus::Error && !output.IsComplete && !output.KeepsEarlierFile &&
        output.HasRemainingFile())
        rip.Status.AddErrorInfo(
            {output.Encoder, track.Name(), output.OutputName, {L"The earlier file was kept."}}, {},
            queueIndex, outputIndex);
    const bool isTemporary = !output.TemporaryName.IsEmpty();
    // Covers failed and cancelled outputs as well as complete ones that have no file. Returning
    // here also skips the cover and the report.
    if (isTemporary && !(output.IsComplete && output.HasFile)) {
        if (FileExists(output.TemporaryName))
            DeleteUnfinished(output.TemporaryName);
        return;
    }
    rip.Status.SetStatusMessage(L"Moving ripped files...");
    // PlaceOutput can choose another name if this one is taken. The copy lets the code below
    // notice that and tell the user.
    const XStr wanted = output.OutputName;
    STErrorInfo error{output.Encoder, track.Name(), wanted, {}}, information = error;
    // Checked before the move, because the path of an unmounted volume can still be a plain folder
    // on another disk, and the file would end up there.
    if (output.IsComplete && !rip.Volumes.IsStillMounted(PathToOS(wanted))) {
        error.Lines.Add(FormatUnmountedError(wanted));
        // If the temporary file was on the lost volume too, there is nothing to keep. Otherwise it
        // is the only copy of the finished track, so it is kept and its place is reported.
        if (isTemporary && !rip.Volumes.IsStillMounted(PathToOS(output.TemporaryName))) {
            DiscardOutput(output);
        } else if (isTemporary) {
            error.Lines.Add(KeepOutput(output));
        }
        MarkFailed(track, output);
    } else if (isTemporary && !PlaceOutput(output)) {
        error.Lines.Add(
            XStr::Printf(L"Error renaming '%s' to '%s' (%s), check destination has enough free space "
                         L"and another program has not locked the file.",
                         output.TemporaryName, wanted, GetLastErrorText()));
        // KeepOutput changes TemporaryName, so the message above, which names the old path, has to
        // be built first.
        if (FileExists(output.TemporaryName))
            error.Lines.Add(KeepOutput(output));
        MarkFailed(track, output);
    } else if (output.OutputName != wanted) {
        information.Lines.Add(FormatOtherName(output.OutputName));
        information.HasOtherName = true;
    }
    // After a failed move MarkFailed has cleared IsComplete, so no cover is saved for it.
    // OutputName is used rather than the wanted name, since the cover belongs next to the file as
    // it was really placed.
    if (output.IsComplete && WritesFile(output.OutputName) && FileExists(output.OutputName))
        if (const XStr line = SaveCoverArt(rip, track, output.OutputName); !line.IsEmpty())
            error.Lines.Add(line);
    rip.Status.AddErrorInfo(std::move(error), std::move(information), queueIndex, outputIndex);
}

STPassDSPListFiles ListFile(const STEarlierOutput &output)
{
    STPassDSPListFiles file;
    file.out = output.Path;
    file.isFromEarlierRun = true;
    file.mayBeTagged = output.IsUnchanged;
    return file;
}

// Describes an output for the later passes. If this rip failed but an older file remains, that
// file takes its place as one from an earlier run, and so doesn't count as a conversion error.
STPassDSPListFiles ListFile(const STTrackEncoder &output)
{
    if (!output.IsComplete && output.HasRemainingFile())   // a better or the only one
        return ListFile(STEarlierOutput{output.RemainingFile(), output.EncoderIndex, false,
                                        output.IsEarlierFileUnchanged});
    STPassDSPListFiles file;
    file.outtmp = output.TemporaryName;
    // An older file may have the name of an output that an effect has removed.
    if (output.HasFile || !output.IsComplete || !WritesFile(output.OutputName))
        file.out = output.OutputName;
    file.conversionhaderrors = !output.IsComplete;
    return file;
}

// Lists the files in the order of the disc, including those of earlier rips.
std::vector<STPassDSPListFiles> ListFiles(const RipContext &rip, size_t encoderIndex)
{
    // For each track on the disc, earlier outputs come before those of this rip. Tracks outside
    // the queue contribute only their earlier outputs.
    std::vector<STPassDSPListFiles> files;
    for (const STCDTrack *const track : rip.Tracks) {
        for (const STEarlierOutput &earlier : track->lstEarlierOutputs)
            if (earlier.IsInAlbum(encoderIndex))
                files.push_back(ListFile(earlier));
        if (std::ranges::count(rip.Queue, track) == 0)
            continue;   // its outputs are those of an earlier rip
        for (const STTrackEncoder &output : track->lstTrackEncoders)
            if (output.EncoderIndex == encoderIndex)
                files.push_back(ListFile(output));
    }
    return files;
}

// Runs the second pass over the files of this encoder, including those of earlier rips, and marks
// the outputs whose file the pass reports as bad.
void RunFurtherPasses(const RipContext &rip, size_t encoderIndex, const clsBatchConversion &batch,
                      size_t workers)
{
    XStrList names;
    for (const PassKind kind : PassKinds)
        if (const std::optional<STBatchPass> pass = batch.GetPass(kind))
            names.Add(pass->ConvertTo);
    // Entries without a real file, such as tracks collected for an image, have nothing that a pass
    // could read.
    std::vector<STPassDSPListFiles> files = ListFiles(rip, encoderIndex);
    std::erase_if(files, [](const STPassDSPListFiles &file) { return !WritesFile(file.out); });
    if (names.IsEmpty() || files.empty() || !WereFilesKept(rip, encoderIndex))
        return;   // all files are from earlier rips
    rip.Status.SetStatusMessage(names.Join(L", "));
    XStrList infos;
    const std::vector<STPassDSPListFiles> results = RunSecondPass(batch, files, workers, infos);
    if (!infos.IsEmpty())
        rip.AddError({}, {names.Join(L", "), {}, {}, infos});
    for (const STPassDSPListFiles &result : results) {
        if (!result.conversionhaderrors)
            continue;
        STErrorInfo error{names.Join(L", "), result.in, {}, {}};
        // Opening the file again tells a file that is missing or locked from one that opens but
        // doesn't decode, so that the message names the right cause.
        if (XFile().OpenRead(result.in)) {
            error.Lines.Add(L"Encoded file can't be decoded back: " + result.in);
            error.Lines.Append(result.errors);
        } else {
            error.Lines.Add(FormatOpenFileError(result.in));
        }
        rip.AddError(std::move(error));
        // Results carry only a path, so the output is found by its name. A bad file of an earlier
        // rip that matches no output gives an error but changes no track.
        ForEachOutput(rip, encoderIndex, [&](STCDTrack &track, STTrackEncoder &output) {
            if (output.OutputName == result.in)
                MarkFailed(track, output);
        });
    }
}

// Works out the path of the image from the tags of the given track and the length of the whole
// queue plus the gap of this output. For two tracks of 15000 and 18000 frames and a gap of 150,
// that is 33150 frames, or 442 seconds at 75 frames per second.
XStr GetCueImageFileName(const RipContext &rip, const STCDTrack &track, const STTrackEncoder &output)
{
    int64_t frames = 0;
    for (const STCDTrack *queued : rip.Queue)
        frames += queued->Frames();
    frames += output.GapFrames;
    const NTag tags = BuildRipTags(track.MetaData.Get(), track.Frames(), output, rip.Settings, rip.TOCs);
    CommonSpelling spelling;
    return GetCueImagePath(XListElementValue(output.EncoderArgs), tags,
                           QXMediaFileInfo::cddaInfoWithLengthFrames(frames).AudioInfo, spelling);
}

// After titles were swapped, an output replaces the old file of another track. If that track has failed or
// was cancelled, its old file is the only one.
bool ReplacesOnlyFile(const RipContext &rip, const STTrackEncoder &output)
{
    // Searches the same encoder's outputs for the track whose old file would be replaced. If that
    // track has written nothing new, its old file must stay.
    bool isOnlyFile = false;
    ForEachOutput(rip, output.EncoderIndex, [&](const STCDTrack &track, const STTrackEncoder &renamed) {
        isOnlyFile = isOnlyFile || (&track == output.RenamedTrack && !renamed.WasWritten());
    });
    return isOnlyFile;
}

// Tracks that were only collected for a CUE image have no file, so they become idle after a cancellation.
void ResetImageTracks(const RipContext &rip, size_t encoderIndex)
{
    ForEachOutput(rip, encoderIndex, [&](STCDTrack &track, STTrackEncoder &output) {
        if (!output.IsCueImage())
            return;
        const bool wasComplete = std::exchange(output.IsComplete, false);
        // A track that another encoder has written to a file of its own stays Complete and keeps
        // its results.
        if (wasComplete && track.Status == TrackStatus::Complete &&
            std::ranges::none_of(track.lstTrackEncoders, &STTrackEncoder::WasWritten)) {
            track.Update(track.Status, TrackStatus::Idle);
            track.RemoveRipResults();
        }
    });
}

// The list then shows how the tracks of the earlier image were ripped.
void KeepTracksOfImage(const RipContext &rip, size_t encoderIndex)
{
    // Outputs that aren't complete are left alone. A track is shown with the earlier result only
    // when all its encoders keep an earlier file, since otherwise this rip has produced something
    // for it.
    ForEachOutput(rip, encoderIndex, [](STCDTrack &track, STTrackEncoder &output) {
        if (!std::exchange(output.IsComplete, false))
            return;
        output.KeepsEarlierFile = true;
        if (std::ranges::all_of(track.lstTrackEncoders, &STTrackEncoder::KeepsEarlierFile))
            track.ShowFile({track.TrackNumber, {}, 0, {}, output.EarlierResult, output.EarlierAudio});
    });
}

}   // namespace

void MoveRippedFiles(const RipContext &rip)
{
    // Also runs after a stop, when an abort is pending. Without this scope, the abort could
    // interrupt the moves and leave finished tracks under temporary names.
    const KL::noAbortScope moveAllFiles;
    for (STCDTrack *const track : rip.Tracks)
        rip.Folders.Update(*track);
    // A loop of its own, so that every output is checked before the first move, which can mark
    // outputs as failed.
    for (STCDTrack *const track : rip.Queue)
        for (STTrackEncoder &output : track->lstTrackEncoders)
            if (ReplacesOnlyFile(rip, output))
                output.Replaceable = {};   // so the new file gets a number
    for (size_t queueIndex = 0; queueIndex < rip.Queue.size(); ++queueIndex)
        for (size_t i = 0; i < rip.Queue[queueIndex]->lstTrackEncoders.size(); ++i)
            MoveOutput(rip, queueIndex, i);
}

void FinishBatch(const RipContext &rip, size_t encoderIndex, clsBatchConversion &batch, size_t workers)
{
    // Asked before the batch ends, because the answer depends on which image files exist at this
    // moment.
    const bool keepsImage = KeepsEarlierImage(rip, encoderIndex);
    RunFurtherPasses(rip, encoderIndex, batch, workers);
    // A stop is noticed here before the batch is ended, which leaves its collected samples to
    // AbandonBatch.
    KL::checkAbort();
    rip.Status.SetStatusMessage({});
    // The old files may be replaced only if the earlier image isn't to stay beside the new one.
    ForEachOutput(rip, encoderIndex, [&](const STCDTrack &, const STTrackEncoder &output) {
        if (!keepsImage)
            batch.Replaceable.Add(output.Replaceable);
    });
    StdReportRecorder recorder;
    // The files are listed anew, since the further passes may have marked some outputs as failed.
    batch.End(ListFiles(rip, encoderIndex), recorder.Report(), rip.QuitEvent);
    STErrorInfo error{batch.ConvertTo, {}, {}, recorder.GetErrors()};
    const bool failed = !error.Lines.IsEmpty();
    if (failed && IsReadableNow(KL::abortFd()))   // the errors only follow from the cancellation
        return ResetImageTracks(rip, encoderIndex);
    XStrList infos = recorder.GetInfos();
    // One cover is enough for the image. The flag is set before saving, so an error isn't repeated
    // for each track.
    bool hasCover = false;
    ForEachOutput(rip, encoderIndex, [&](STCDTrack &track, STTrackEncoder &output) {
        // The errors of the missing tracks don't tell where the incomplete image is.
        if (output.IsCueImage() && !output.IsComplete)
            error.Lines.Append(std::exchange(infos, {}));
        if (output.IsCueImage() && failed)
            MarkFailed(track, output);
        else if (output.IsCueImage() && track.TrackNumber != 0 && !std::exchange(hasCover, true))
            if (XStr line = SaveCoverArt(rip, track, GetCueImageFileName(rip, track, output),
                                         GetCueImageFolder(XListElementValue(output.EncoderArgs)));
                !line.IsEmpty())
                error.Lines.Add(std::move(line));
    });
    // By now infos is empty if the loop has moved its lines to the errors, so they aren't reported
    // twice.
    rip.AddError(std::move(error), {batch.ConvertTo, {}, {}, std::move(infos)});
    if (keepsImage && !failed)
        KeepTracksOfImage(rip, encoderIndex);
}

void AbandonBatch(const RipContext &rip, size_t encoderIndex, const clsBatchConversion &batch)
{
    // A batch that has ended has the ID 0 and no samples left to delete.
    if (batch.BatchID == 0)   // FinishBatch has run
        return;
    ResetImageTracks(rip, encoderIndex);
    DeleteCollectedSamples(batch.BatchID);
    // Without files from this rip, nothing lacks ReplayGain and the message would only confuse.
    if (batch.AddsReplayGainAtEnd() && WereFilesKept(rip, encoderIndex))
        rip.AddError({batch.ConvertTo, {}, {}, {MissingReplayGainMessage}});
}

bool WereFilesKept(const RipContext &rip, size_t encoderIndex)
{
    bool wereKept = false;
    ForEachOutput(rip, encoderIndex, [&](const STCDTrack &, const STTrackEncoder &output) {
        wereKept = wereKept || output.WasWritten();
    });
    return wereKept;
}

// An output that was better in the old image counts only while that image still exists on disk.
bool KeepsEarlierImage(const RipContext &rip, size_t encoderIndex)
{
    bool isKept = false;
    ForEachOutput(rip, encoderIndex, [&](const STCDTrack &, const STTrackEncoder &output) {
        isKept = isKept || (output.WasBetterInImage && FileExists(output.ExistingImage));
    });
    return isKept;
}

// Takes the first match in the order of the queue. The path of an image is computed, as its tracks
// have no file of their own, and track 0 is passed over for it. Other outputs count only with an
// absolute path.
XStr FindFirstRippedFile(const RipContext &rip, size_t encoderIndex)
{
    XStr path;
    ForEachOutput(rip, encoderIndex, [&](const STCDTrack &track, const STTrackEncoder &output) {
        if (!path.IsEmpty())
            return;
        if (output.IsCueImage() && track.TrackNumber != 0)
            path = GetCueImageFileName(rip, track, output);
        else if (!output.IsCueImage() && output.OutputName.StartsWith(L"/"))
            path = output.OutputName;
    });
    return path;
}
