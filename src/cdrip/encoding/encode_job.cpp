/*
 * Feeds the audio of one track to a worker process and turns the outcome into a file, tags and log
 * messages. The rip thread pushes blocks into the queue; EncodeThread writes the tags known so far
 * to a temporary file and starts the worker, while a sender thread pumps the queue into the
 * worker's standard input. When the worker succeeds, the results of the rip are tagged into the
 * written file. A stop goes through events_, which reaches both the sender and the worker.
 * Messages collect in two lists under mutex_ until the destructor hands them over.
 */
#include "cdrip/encoding/encode_job.h"

#include "cdrip/encoding/output_files.h"
#include "cdrip/encoding/rip_tags.h"
#include "core/files/creation_error.h"
#include "engine/bases/encoder.h"
#include "engine/module_lookup.h"
#include "engine/no_file.h"
#include "engine/queries/report_recorder.h"
#include "engine/worker_command.h"
#include "engine/worker_status.h"
#include "tasks/cue/cue_image.h"

#include <cerrno>

clCPUEncoder::clCPUEncoder(const RipContext &rip, size_t queueIndex, size_t outputIndex, uint32_t batchId)
    : rip_(rip), queueIndex_(queueIndex), outputIndex_(outputIndex), batchId_(batchId),
      track_(*rip.Queue[queueIndex]), output_(rip.Queue[queueIndex]->lstTrackEncoders[outputIndex])
{
    // Without the events, the worker would treat an input that ends early as a complete track.
    if (!failEvent_.IsOpen() || events_.quitName().IsEmpty() || !queue_.Event().IsOpen())
        Fail(L"Error creating the events of the encoder: " + GetLastErrorText());
    else if (!rip.Volumes.IsStillMounted(PathToOS(output_.OutputName)))
        Fail(FormatUnmountedError(output_.OutputName));
    else if (!CreateTemporaryOutput(output_, rip.Settings))
        Fail(L"Error creating a file for '" + output_.OutputName + L"': " +
             GetCreationErrorText(output_.OutputName));
    else if (thread_.Start([this](XEvent &) { EncodeThread(); }))
        return;
    else
        Fail(L"Error starting the thread of the encoder.");
    // Reached only when the thread did not start. Ending the queue makes later pushes drop their
    // blocks, which nothing would take out.
    queue_.End();
}

clCPUEncoder::~clCPUEncoder()
{
    Stop();
    // Once the thread is gone, no callback can touch the lists, so they are moved without mutex_.
    thread_.Shutdown();
    rip_.Status.AddErrorInfo({output_.Encoder, track_.Name(), output_.OutputName, std::move(errors_)},
                             {output_.Encoder, track_.Name(), output_.OutputName, std::move(information_)},
                             queueIndex_, outputIndex_);
}

void clCPUEncoder::KeepEarlierFile()
{
    output_.KeepsEarlierFile = true;
    Stop();
}

void clCPUEncoder::EncodeThread()
{
    SetCurrentThreadName("EncodeThread");
    try {
        const XMem tags = BuildRipTags(metadata_, track_.Frames(), output_, rip_.Settings, rip_.TOCs).ToRaw();
        const XTempFile tagFile("dTT");
        if (!XFile::WriteTemporaryFile(tagFile, tags.data(), tags.size()))
            Fail(L"Error writing command file: " + GetLastErrorText());
        else
            succeeded_ =
                RunWorker(MakeArguments(tags.empty() ? XStr() : XStr(tagFile))) && TagResultsIntoFile();
    } catch (const std::exception &error) {
        Fail(XStr::FromUTF8(error.what()));
    }
    // End comes first: a block pushed between the two calls is then dropped instead of staying in
    // the queue. Clear gives up the rest, so that the pool can hand those blocks out again.
    queue_.End();
    queue_.Clear();
}

XStr clCPUEncoder::MakeArguments(const XStr &tagFile) const
{
    WorkerCommand command;
    command.Encoder = output_.Encoder;
    command.FailEvent = failEvent_.Name();
    if (batchId_)
        command.Batch = XStr::FromInt64(batchId_);
    // 588 samples per frame times 75 frames per second gives 44100 Hz.
    command.SetInputFormat(XWaveFormat(2, CDSamplesPerFrame * CDFramesPerSecond, 16));
    command.InputLengthMs = FramesToMS(track_.Frames() + output_.GapFrames);
    command.InputTags = tagFile;
    command.TagFormatFileName = output_.OutputName;
    // With a free name, the worker may write to another path, which onOutput then stores in
    // OutputName.
    command.UsesFreeName = output_.TemporaryName.IsEmpty();
    XListElementValue options = command.ToOptions();
    if (output_.IsCueImage())
        options.Add(CueGapFrames, XStr::FromInt64(output_.GapFrames));
    options.Append(XListElementValue(output_.WorkerEffects));
    options.Append(XListElementValue(output_.EncoderArgs));
    return options.ToCommandLine();
}

// The read end of the pipe stays open here, so that no write raises SIGPIPE, and so that audio that the
// worker did not read can be detected.
bool clCPUEncoder::RunWorker(const XStr &arguments)
{
    XPipePair pipe;
    if (!pipe.Create())
        return Fail(L"Error creating StdIn Pipe");
    EnlargePipe(pipe.WriteFd());
    bool allSent = false;
    XThread sender;
    const bool isSending = sender.Start([&](XEvent &workerEnded) {
        allSent = SendAudio(pipe, workerEnded);
        // Stop must come before the pipe is closed. The worker takes a closed pipe as the end of
        // the audio and would otherwise complete a file that is too short.
        if (!allSent)
            Stop();
        pipe.CloseWriteFd();
    });
    ReplaceableFiles replaceable = output_.Replaceable;
    if (!output_.TemporaryName.IsEmpty())
        replaceable.Add(output_.TemporaryName);
    const bool converted =
        isSending && ZKTProcess::convertWithArg({QXConvertSource::withURL(L"-"), WrittenFile(), arguments,
                                                 &events_, pipe.ReadFd(), replaceable},
                                                *this);
    // allSent is a plain bool that the sender writes, so it may be read only after that thread has
    // ended.
    sender.Shutdown();
    const bool allWasRead = allSent && pipe.ReadAvailable().empty();
    if (!isSending || (converted && !allWasRead))
        return Fail(L"Error writing audio data to the encoder");
    // Progress reaches 100 after a failed conversion as well; HasSucceeded tells the two apart.
    percentDone_ = 100;
    return converted;
}

// Returns false when the job was stopped or the worker ended before the whole track was sent.
bool clCPUEncoder::SendAudio(XPipePair &pipe, const XEvent &workerEnded)
{
    pollfd entries[] = {{events_.quitDescriptor(), POLLIN, 0},
                        {workerEnded.Descriptor(), POLLIN, 0},
                        {queue_.Event().Descriptor(), POLLIN, 0}};
    const auto mustStop = [&] { return entries[0].revents || entries[1].revents; };
    while (PollFor(entries, std::size(entries), WaitForever) > 0 && !mustStop()) {
        // The event stays set after End, so an empty, ended queue still gets past the poll and is
        // recognized here.
        if (queue_.IsDrained())
            return true;
        const RipBlockPointer block = queue_.TryPop();
        // Write also watches both stop descriptors, since a worker that doesn't read would leave
        // it blocked on a full pipe.
        if (block && !pipe.Write(block->Audio, {entries[0].fd, entries[1].fd}))
            return false;
    }
    return false;
}

bool clCPUEncoder::TagResultsIntoFile()
{
    // RunWorker succeeds only if the queue was ended and drained, so EndInput has been called and
    // the metadata holds the results by now.
    const NTag tags =
        track_.MetaData.Read([this](const NTag &all) { return BuildResultTags(all, rip_.Settings); });
    // Nothing to tag counts as success: no result tags, an output that is not a file, or a worker
    // that reported no output.
    if (tags.Tags.empty() || !WritesFile(output_.OutputName) || !output_.HasFile)
        return true;
    StdReportRecorder recorder;
    clQxDecoder decoder;
    if (!LoadDecoderForFile(output_.OutputName, decoder, recorder.Report()))
        return true;   // no decoder can write tags to this format
    XFile file;
    if (decoder.WriteTags(WrittenFile(), tags) && file.OpenReadMedia(WrittenFile()) && file.Sync())
        return true;
    for (const XStr &line : recorder.GetErrors())
        AddError(line);
    return Fail(L"Unable to tag file '" + WrittenFile() + L"'");
}

const XStr &clCPUEncoder::WrittenFile() const
{
    return output_.TemporaryName.IsEmpty() ? output_.OutputName : output_.TemporaryName;
}

void clCPUEncoder::onPercentDone(int percent)
{
    // The lower bound is the last value, so progress never runs backwards: 35 after 40 stays 40.
    percentDone_ = std::clamp(percent, percentDone_.load(), 100);
}

void clCPUEncoder::onOutput(const XStr &path)
{
    output_.HasFile = true;
    if (!output_.TemporaryName.IsEmpty() || !WritesFile(output_.OutputName))
        return;
    if (path == output_.OutputName)
        DeleteOldCompanions(output_);
    else
        rip_.Status.AddErrorInfo({},
                                 {.Title = output_.Encoder,
                                  .Source = track_.Name(),
                                  .Destination = path,
                                  .Lines = {FormatOtherName(path).c_str()},
                                  .HasOtherName = true},
                                 queueIndex_, outputIndex_);
    // WrittenFile returns this path from now on, so the tags go to the right file. The comparison
    // above needs the old value and has to come first.
    output_.OutputName = path;
}

void clCPUEncoder::onInfoLine(const XStr &line)
{
    AddInformation(line);
    // Encoders compare the file with the audio that they got.
    if (line == PassedVerificationMessage && rip_.Settings.Method == RippingMethod::Burst)
        AddInformation(
            L"The file holds what the drive has read. Burst doesn't check whether that is what is on "
            L"the disc; Secure does.");
}

// A worker that was stopped or made to fail reports errors that only follow from that.
void clCPUEncoder::onErrorLine(const XStr &line)
{
    if (!failEvent_.IsSet() && !events_.bEvtQuit())
        AddError(line);
}

// The user knows only the final name. The worker adds ".tmp" and the extension to that of its output.
XStr clCPUEncoder::WithFinalName(XStr line) const
{
    // The longer name is replaced first; the other way round, ".tmp" and the extension would be
    // left behind the final name.
    if (!output_.TemporaryName.IsEmpty())
        for (const XStr &ending : {L".tmp" + GetFileExtension(output_.TemporaryName), XStr()})
            line.Replace(output_.TemporaryName + ending, output_.OutputName);
    return line;
}

void clCPUEncoder::AddError(const XStr &line)
{
    rip_.Debug(L"*** Error: " + line);
    const std::lock_guard lock(mutex_);
    errors_.InsertAt(IsDiskError(line) ? 0 : -1, WithFinalName(line));
}

void clCPUEncoder::AddInformation(const XStr &line)
{
    const std::lock_guard lock(mutex_);
    information_.Add(line);
}

bool clCPUEncoder::Fail(const XStr &line)
{
    AddError(line);
    return false;
}
