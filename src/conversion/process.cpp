/*
 * Runs one conversion in a separate worker process and turns what the worker prints into
 * callbacks. Run writes the command file, starts the worker, reads its output until it ends and
 * then judges the result. HandleStatusLine collects reported outputs, removed outputs and
 * temporary files, which CheckResult and RemoveTemporaryFiles use once the worker has ended. Any
 * error goes through Fail, which marks the whole run as failed.
 */
#include "conversion/process.h"

#include "conversion/disconnected_disks.h"
#include "core/files/file.h"
#include "core/files/files.h"
#include "core/files/folders.h"
#include "core/files/placement.h"
#include "core/process/child_process.h"
#include "core/random.h"
#include "core/settings/global_options.h"
#include "core/text/text_lines.h"
#include "core/threads/abort.h"
#include "core/threads/pipe_pair.h"
#include "engine/join_list.h"
#include "engine/no_file.h"
#include "engine/worker_command.h"
#include "engine/worker_status.h"
#include "platform/process.h"
#include "platform/volumes.h"

#include <csignal>
#include <optional>

#include <sys/wait.h>

namespace
{

// Holds the state of a single run. The lists and flags are never reset, so each conversion needs a
// new object. The argument and the callback are only referenced and must outlive it.
class Conversion
{
public:
    Conversion(const ZKTProcessArg &arg, ZKTStatusCallback &callback) : arg_(arg), callback_(callback) {}

    bool Run();

private:
    bool WriteSourceList();
    XStr MakeCommand() const;
    void ReadOutput();
    void HandleStatusLine(const XStr &line);
    void RemoveTemporaryFiles();
    bool CheckResult();
    bool Fail(const XStr &line);

    const ZKTProcessArg &arg_;
    ZKTStatusCallback &callback_;
    // A member, so that it lasts while the worker runs and may still read it.
    XTempFile commandFile_;
    // Set only if files are joined. MakeCommand then passes this list as the source in place of
    // the first file.
    std::optional<XTempFile> sourceList_;
    XWorkerProcess process_;
    // Kept to find files whose names contain this id after the worker has ended.
    pid_t workerId_ = 0;
    XStrList temporaryFiles_;   // of the worker
    // The worker and unfinishedFiles_ get the same tag, which ties both to the same unfinished
    // files.
    const XStr unfinishedTag_ = MakeRandomHexId();
    std::optional<UnfinishedFiles> unfinishedFiles_;
    XStrList outputs_;          // finished files; the worker reports only those that the command did not name
    XStrList removedOutputs_;   // outputs that an effect has moved or deleted
    bool cancelled_ = false;    // by the user
    // Set by Fail, also for a single line on the error pipe. Such a run fails even if the worker
    // exits with 0.
    bool failed_ = false;
};

bool Conversion::Run()
{
    if (arg_.srcFrom.urlForConversion().IsEmpty())
        return Fail(L"There is no file to convert.");
    if (!arg_.srcFrom.concatURLs().IsEmpty() && !WriteSourceList())
        return Fail(L"Could not write the list of files to join: " + GetLastErrorText());
    // The list of files to join must exist by now, because the command contains its path.
    const XStr command = MakeCommand();
    if (!WriteWideTextFile(commandFile_, command))
        return Fail(XStr::Printf(L"Could not write command file (%i): %s", errno, commandFile_));
    if (!process_.Start(MakeWorkerArguments(commandFile_),
                        XWorkerProcess::OutputPipe | XWorkerProcess::ErrorPipe, arg_.input))
        return Fail(XStr::Printf(L"Could not start worker process: %i", errno));
    workerId_ = process_.m_Process;
    // This needs the process id, so it can't happen before the start. Tasks without an output file
    // go without it.
    if (WritesFile(arg_.urlTo))
        unfinishedFiles_.emplace(arg_.urlTo, arg_.mountPoint, unfinishedTag_, workerId_);
    callback_.onDebug(L"worker started: " + command);
    ReadOutput();
    callback_.onDebug(XStr::Printf(L"worker ended, status %i", process_.WaitStatus()));
    return CheckResult();
}

// Writes the list for the decoder that joins files.
bool Conversion::WriteSourceList()
{
    sourceList_.emplace("con", PathToOS(JoinListExtension).c_str());
    const std::string list = FormatJoinList(arg_.srcFrom.concatURLs());
    return XFile::WriteTemporaryFile(*sourceList_, list.data(), list.size());
}

XStr Conversion::MakeCommand() const
{
    WorkerCommand command;
    command.Source = sourceList_ ? *sourceList_ : arg_.srcFrom.urlForConversion();
    command.Destination = arg_.urlTo.IsEmpty() ? XStr(NoOutputPath) : arg_.urlTo;
    command.HasLiteralPaths = true;
    command.CopiesSource = arg_.copiesSource;
    command.OnlyMeasuresSource = arg_.onlyMeasuresSource;
    command.AlbumFolder = arg_.albumFolder;
    command.Replaceable = arg_.replaceable;
    command.UnfinishedTag = unfinishedTag_;
    command.MountPoint = arg_.mountPoint;
    command.RemovedVolumes = ListRemovedVolumes();
    // Without events the worker gets no names for them, and only the abort descriptor can cancel
    // the run.
    if (arg_.events) {
        command.PauseEvent = arg_.events->pauseName();
        command.QuitEvent = arg_.events->quitName();
    }
    command.TemporaryFolder = QXGlobalOptions::temporaryFolder();
    // The caller's arguments are already command line text and follow the options unchanged.
    return command.ToOptions().ToCommandLine() + L" " + arg_.args;
}

// Reads until the worker has ended and its last line has arrived. If the run is cancelled, the worker gets
// some time to clean up.
void Conversion::ReadOutput()
{
    constexpr uint32_t graceMs = 2000;
    constexpr uint32_t outputPauseMs = 100;   // fast workers report their progress a thousand times a second
    XPipePair output(std::move(process_.m_StdOut)), errors(std::move(process_.m_StdErr));
    const clFD workerEnd(OpenPidFd(process_.m_Process));
    std::optional<Deadline> grace;
    bool isOutputPaused = false;
    bool ended = false;
    // Both pipes must be closed and the worker must have ended, as last lines can arrive after its
    // end. If its descriptor could not be opened, the pipes alone decide.
    while ((!ended && workerEnd.isOpen()) || output.ReadFd() >= 0 || errors.ReadFd() >= 0) {
        // Poll ignores an entry with descriptor -1. This leaves out the output during a pause, the
        // worker's end once it was seen, and both ways to cancel after the first cancellation.
        pollfd entries[] = {{isOutputPaused ? -1 : output.ReadFd(), POLLIN, 0},
                            {errors.ReadFd(), POLLIN, 0},
                            {ended ? -1 : workerEnd.fd(), POLLIN, 0},
                            {arg_.events && !grace ? arg_.events->quitDescriptor() : -1, POLLIN, 0},
                            {grace ? -1 : KL::abortFd(), POLLIN, 0}};
        // After the worker's end nothing is waited for: what is in the pipes is read, then the
        // loop stops, even if another process still holds a pipe open.
        const uint32_t timeoutMs = ended ? 0 : grace ? grace->Left() : WaitForever;
        const int ready = PollFor(entries, std::size(entries),
                                  isOutputPaused ? std::min(timeoutMs, outputPauseMs) : timeoutMs);
        if (ready < 0)
            Fail(XStr::Printf(L"Internal error processing encoder events (%s)", GetLastErrorText()));
        // A timeout during a pause only ends the pause. If the grace time runs out in a pause, one
        // more round reads the output, and the next timeout leaves the loop.
        if (ready < 0 || (ready == 0 && !isOutputPaused))
            break;
        if (entries[0].revents)
            for (const XStr &line : output.ReadLines())
                HandleStatusLine(line);
        // The errors after a cancellation only follow from it.
        const bool isCancelled = grace || entries[3].revents || entries[4].revents;
        // The lines are read even after a cancellation, so that the pipe empties, but they are
        // dropped.
        if (entries[1].revents)
            for (const XStr &line : errors.ReadLines())
                if (!isCancelled)
                    Fail(line);
        ended = ended || entries[2].revents;
        // After each read the output rests for up to 100 ms, so many progress lines are handled in
        // one go. Once the worker has ended there is no pause, and the rest is read at once.
        isOutputPaused = !ended && entries[0].revents;
        if (entries[3].revents || entries[4].revents) {
            // Sent once, since both entries are switched off as soon as the grace time is set.
            kill(process_.m_Process, SIGTERM);
            grace.emplace(graceMs);
        }
    }
    cancelled_ = grace.has_value();
    // Closing gets what remains of the grace time: 500 ms if the worker took 1500 of the 2000 ms.
    // Without a cancellation it gets the full time.
    process_.Close(grace ? grace->Left() : graceMs);
}

void Conversion::HandleStatusLine(const XStr &line)
{
    // Lines without the prefix are ordinary messages. Those with the prefix that can't be parsed
    // are dropped silently.
    if (!line.StartsWith(WorkerStatusLine::Prefix))
        return callback_.onInfoLine(line);
    const std::optional<WorkerStatusLine> report = WorkerStatusLine::Parse(line);
    if (!report)
        return;
    const XStr &text = report->Text;
    switch (report->Status) {
    case WorkerStatus::LengthMs:
        return callback_.onLengthMS(text.ToInt64());
    case WorkerStatus::PercentDone:
        return callback_.onPercentDone(static_cast<int>(text.ToInt64()));
    case WorkerStatus::Action:
        // A task without an output file would show the title of the placeholder path, so the text
        // is shortened.
        return callback_.onAction(
            text == L"Encoding '" + GetFileTitle(NoOutputPath) + L"'" ? XStr(L"Encoding...") : text);
    case WorkerStatus::OutputAction:
        return callback_.onAction(text);
    case WorkerStatus::TemporaryFile:
        return temporaryFiles_.Add(text);
    case WorkerStatus::Output:
        return outputs_.Add(text);
    case WorkerStatus::RemovedOutput:
        return removedOutputs_.Add(text);
    case WorkerStatus::DamagedSource:
        return callback_.onDamagedSource(text);
    case WorkerStatus::IncompleteOutput:
        return callback_.onIncompleteOutput();
    case WorkerStatus::LostContents:
        return callback_.onLostContents();
    case WorkerStatus::FolderCover:
        return callback_.onFolderCover(text);
    case WorkerStatus::KeptSource:
        return callback_.onKeptSource();
    case WorkerStatus::WriteError:
        return callback_.onWriteError();
    case WorkerStatus::InputAction:
    case WorkerStatus::EncoderFlag:
        break;
    }
}

// Removes the temporary files and folders that a worker has reported and left, and those beside its source
// and its output whose names contain its process id. Some disks don't delete a file before its process has
// ended.
void Conversion::RemoveTemporaryFiles()
{
    XStrList leftovers = temporaryFiles_;
    for (const XStr &path : {arg_.urlTo, arg_.srcFrom.urlForConversion()})
        for (XFindFile entry(L"*" + GetUnfinishedFileEnding(workerId_), GetParentFolder(path));
             entry.FindNext();)
            leftovers.Add(entry);
    // The list can contain folders, which DeleteFile doesn't remove; they are then deleted with
    // their contents.
    for (const XStr &path : leftovers)
        if (!DeleteFile(path) && IsFolder(path))
            DeleteFolderContents(path, true);
}

bool Conversion::CheckResult()
{
    const int status = process_.WaitStatus();
    const bool wasCompleted =
        !WIFSIGNALED(status) && process_.ExitCode() == 0;   // just before the cancellation
    // A completed worker is trusted to have cleaned up, so the search for leftovers is limited to
    // crashed, failed and cancelled runs.
    if (!wasCompleted)
        RemoveTemporaryFiles();
    if (unfinishedFiles_)
        unfinishedFiles_->Close(wasCompleted);
    // Errors were already reported when they arrived, so no second message follows. A cancellation
    // that came too late to stop the worker counts as success.
    if (failed_ || (cancelled_ && !wasCompleted))
        return false;
    // A process ended by a signal has no exit code of its own, so this is checked first.
    if (WIFSIGNALED(status))
        return Fail(XStr::Printf(L"The conversion crashed (signal %i).", WTERMSIG(status)));
    if (process_.ExitCode() != 0)
        return Fail(XStr::Printf(L"The conversion failed with status %i.", process_.ExitCode()));
    // The worker doesn't report the output that the command named, so empty lists mean that file,
    // which must then have contents. If an effect has moved or deleted an output, its absence is
    // no error.
    if (outputs_.IsEmpty() && removedOutputs_.IsEmpty() && WritesFile(arg_.urlTo)) {
        if (GetFileSize(arg_.urlTo) == 0)
            return Fail(L"The encoder did not write '" + arg_.urlTo + L"'.");
        outputs_.Add(arg_.urlTo);
    }
    // An output that an effect removed later is in both lists and is not announced.
    for (const XStr &file : outputs_)
        if (!removedOutputs_.Find(file))
            callback_.onOutput(file);
    return true;
}

bool Conversion::Fail(const XStr &line)
{
    // Returning false lets callers report and leave in one statement. ReadOutput ignores the
    // result and reads on, so one run can report several errors.
    callback_.onErrorLine(line);
    failed_ = true;
    return false;
}

}   // namespace

bool ZKTProcess::convertWithArg(const ZKTProcessArg &arg, ZKTStatusCallback &callback)
{
    // Blocks until the worker has ended and its result is judged; the callbacks are called from
    // within this call.
    return Conversion(arg, callback).Run();
}
