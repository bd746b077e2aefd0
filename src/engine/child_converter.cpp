/*
 * Encodes audio in a child process and brings its messages back. Start passes the settings and
 * tags in temporary files, WriteAudio sends the audio through a pipe, and Finish or Stop ends the
 * child. Each of the first two steps after Start also forwards the lines that the child has
 * printed. Once failed_ is set, no more audio is sent and Finish returns false. The queued class
 * puts a thread between the caller and such a child, and joins it before ending the child.
 */
#include "engine/child_converter.h"

#include "core/files/file.h"
#include "core/files/files.h"
#include "core/settings/global_options.h"
#include "core/text/text_lines.h"
#include "core/threads/abort.h"
#include "engine/worker_command.h"
#include "engine/worker_status.h"
#include "platform/volumes.h"

bool clChildConverter::Start(const ChildConversion &conversion, const STNStdReport &report)
{
    encoder_ = conversion.Encoder;
    outputPath_ = conversion.Output;
    report_ = report;
    if (!failEvent_.IsOpen())   // without it, Stop() would let the child complete a truncated file
        return Fail(L"Error running CoreConverter");
    const XMem tags = conversion.Tags.ToRaw();
    if (!XFile::WriteTemporaryFile(tagFile_, tags.data(), tags.size()) ||
        !WriteWideTextFile(commandFile_, MakeCommand(conversion)))
        return Fail(L"Error creating qxcmd temporary file '" + commandFile_ + L"' : " + GetLastErrorText());
    HelperSetup setup;
    setup.FeedInput = true;
    setup.CatchOutput = true;
    running_ = program_.Start(MakeWorkerArguments(commandFile_), setup);
    return running_ || Fail(L"Error running CoreConverter: " + program_.GetFailureText());
}

XStr clChildConverter::MakeCommand(const ChildConversion &conversion)
{
    WorkerCommand command;
    // The audio comes through the pipe, so there is no source path. Its format, length and tags
    // are passed separately below.
    command.Source = L"-";
    command.Destination = conversion.Output;
    command.HasLiteralPaths = true;
    command.Replaceable = conversion.Replaceable;
    command.UsesFreeName = conversion.UsesFreeName;
    command.RemovedVolumes = ListRemovedVolumes();
    command.Encoder = conversion.Encoder;
    command.FailEvent = failEvent_.Name();
    command.QuitEvent = conversion.QuitEvent;
    command.PauseEvent = conversion.PauseEvent;
    command.TemporaryFolder = QXGlobalOptions::temporaryFolder();
    if (conversion.BatchId)
        command.Batch = XStr::FromInt64(conversion.BatchId);
    command.SetInputFormat(conversion.Format);
    command.InputLengthMs = conversion.LengthMs;
    command.InputTags = tagFile_;
    XListElementValue options = command.ToOptions();
    options.Append(XListElementValue(conversion.Options));
    return options.ToCommandLine();
}

// The functions below must not be aborted: the quit event also ends the child, whose last messages are still
// reported.
bool clChildConverter::WriteAudio(const void *bytes, size_t count)
{
    const KL::noAbortScope noAbort;
    // After a failure nothing more is written, and the failure is not reported a second time.
    const bool written = !failed_ && program_.Write(bytes, count);
    ForwardLines();   // reports the child's own reason first
    return !failed_ && (written || Fail(L"Error writing audio data to the encoder"));
}

bool clChildConverter::Finish()
{
    if (!running_)
        return false;
    const KL::noAbortScope noAbort;
    // Cleared before ForwardLines, which then also takes a last line without a line end. It also
    // turns a later Stop, such as that of the destructor, into a no-op.
    running_ = false;
    const bool succeeded = program_.Finish();
    ForwardLines();
    return !failed_ && (succeeded || Fail(program_.GetFailureText()));
}

void clChildConverter::Stop()
{
    if (!running_)
        return;
    // Has to be set before the input ends, or the child would take the end for that of the
    // complete audio.
    failEvent_.Set();
    const KL::noAbortScope noAbort;
    running_ = false;
    (void)program_.Finish();   // it fails, as requested
}

// Reports the child's errors and information. Of its status lines, only the name of the output and the flags
// of the encoder are used.
void clChildConverter::ForwardLines()
{
    // Any line on the error output makes the conversion fail, even if the child then ends
    // normally.
    for (const XStr &line : program_.TakeErrorLines())
        Fail(line);
    const XMem bytes = program_.TakeOutput();
    // A read can end within a line. Of "abc\nde", "abc" is handled now, and "de" waits in output_
    // for the rest.
    output_.append(bytes.begin(), bytes.end());
    for (const XStr &line : TakePipeLines(output_, !running_)) {
        const auto status = WorkerStatusLine::Parse(line);
        if (status && status->Status == WorkerStatus::Output)
            outputPath_ = status->Text;
        else if (status && status->Status == WorkerStatus::EncoderFlag)
            encoderFlags_.Add(status->Text);
        else if (!line.Contains(WorkerStatusLine::ReservedWords))
            StdReportInfo(encoder_ + L": " + line, report_);
    }
}

// Returns false so that callers can report and return in one expression.
bool clChildConverter::Fail(const XStr &message)
{
    StdReportError(encoder_ + L": " + message, report_);
    failed_ = true;
    return false;
}

bool clChildConverterQueued::Start(const ChildConversion &conversion, const STNStdReport &report)
{
    if (!child_.Start(conversion, report))
        return false;
    // The thread starts only after the child has, since it writes to it at once. If the child
    // fails to start, there is no thread to join.
    feeder_ = std::thread([this] { Feed(); });
    return true;
}

bool clChildConverterQueued::WriteAudio(const void *bytes, size_t count)
{
    constexpr size_t maxQueuedBlocks = 40;
    const auto *const start = static_cast<const uint8_t *>(bytes);
    std::unique_lock lock(mutex_);
    // The limit bounds the memory if the child is slower than the decoder. A failure also ends the
    // wait, because the feeder is then gone and would never make room.
    changed_.wait(lock, [this] { return queue_.size() < maxQueuedBlocks || failed_; });
    // The block is copied, so the caller can reuse its buffer. True means that it was queued; an
    // error in writing it shows in a later call or in Finish.
    queue_.emplace_back(start, start + count);
    changed_.notify_all();
    return !failed_;
}

void clChildConverterQueued::Feed()
{
    for (std::unique_lock lock(mutex_); !failed_;) {
        changed_.wait(lock, [this] { return !queue_.empty() || ended_; });
        // The queue is checked rather than ended_, so blocks that are still waiting at the end are
        // written first.
        if (queue_.empty())
            return;
        const XMem block = std::move(queue_.front());
        queue_.pop_front();
        changed_.notify_all();
        // Writing can block for long. Without the lock, the caller can queue more blocks
        // meanwhile.
        lock.unlock();
        const bool written = child_.WriteAudio(block.data(), block.size());
        lock.lock();
        failed_ = !written;
        changed_.notify_all();
    }
}

void clChildConverterQueued::EndFeeding(bool discardQueue)
{
    {
        // The lock is released before the join, since the feeder needs the mutex to see ended_ and
        // return.
        const std::lock_guard lock(mutex_);
        ended_ = true;
        if (discardQueue)
            queue_.clear();
        changed_.notify_all();
    }
    // False after an earlier call or without a start, so the destructor can call Stop after
    // Finish.
    if (feeder_.joinable())
        feeder_.join();
}

bool clChildConverterQueued::Finish()
{
    // The feeder has to be joined first: it uses child_ without a lock, and the remaining blocks
    // have to reach the child before its input ends.
    EndFeeding(false);
    return child_.Finish();
}

void clChildConverterQueued::Stop()
{
    EndFeeding(true);
    child_.Stop();
}
