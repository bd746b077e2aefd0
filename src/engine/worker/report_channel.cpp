/*
 * Carries what modules write into pipes on to the worker's output or to the parent process. The
 * constructor opens the pipes and starts a thread that forwards text as it arrives; a caller that
 * asks about errors or damage first forwards what is waiting. Status lines and printed text take
 * the same output, and mutex_ keeps them and the forwarded text from mixing.
 */
#include "engine/worker/report_channel.h"

#include "core/debug_log.h"
#include "core/text/text_lines.h"
#include "platform/process.h"

#include <stdexcept>

#include <fcntl.h>
#include <unistd.h>

namespace
{

clFD CreateLog(const XStr &path, int mode)
{
    return clFD(open(PathToOS(path).c_str(), O_WRONLY | O_CREAT | O_TRUNC | O_CLOEXEC, mode));
}

// Only the worker writes status lines. In a module's message the same words come from a file name or a tag.
void HideStatusWords(std::string &text)
{
    // Changes only the last character of each match, so the length stays and the search can go on
    // behind it.
    const std::string words = PathToOS(WorkerStatusLine::ReservedWords);
    for (size_t at = 0; (at = text.find(words, at)) != text.npos; at += words.size())
        text[at + words.size() - 1] = ';';
}

}   // namespace

ReportChannel::ReportChannel()
{
    if (!errors_.Create() || !information_.Create() || !damage_.Create() || !stop_.isOpen())
        throw std::runtime_error("cannot create the report pipes");
    report_.hFileError = errors_.WriteFd();
    report_.hFileInfo = information_.WriteFd();
    if (IsDebugLogEnabled()) {
        debugLog_ = CreateLog(MakeDebugLogPath(), 0600);
        report_.hFileDebug = debugLog_.fd();
    }
    // Copied before the damage pipe is set, so report_ itself doesn't get that pipe.
    sourceReport_ = report_;
    sourceReport_.hFileDamage = damage_.WriteFd();
    // Started last: the thread uses the pipes at once, and a throw from here with it running would
    // end the process.
    thread_ = std::thread(&ReportChannel::ForwardLinesUntilStopped, this);
}

ReportChannel::~ReportChannel()
{
    // The thread stops without a last read, so what is still in the pipes is forwarded after the
    // join.
    stop_.setState(true);
    thread_.join();
    ForwardLines();
}

// Redirects the standard streams themselves to /dev/null, because some libraries write to them.
void ReportChannel::ConnectToParent()
{
    const std::lock_guard lock(mutex_);
    const clFD nowhere(open("/dev/null", O_WRONLY | O_CLOEXEC));
    if (!output_.isOpen() || !errorOutput_.isOpen() || !nowhere.isOpen())
        throw std::runtime_error("cannot redirect the standard streams");
    dup2(nowhere.fd(), STDOUT_FILENO);
    dup2(nowhere.fd(), STDERR_FILENO);
    toParent_ = true;
    silent_ = true;
}

bool ReportChannel::SendErrorsTo(const XStr &path)
{
    clFD file = CreateLog(path, 0666);
    if (!file.isOpen())
        return false;
    const std::lock_guard lock(mutex_);
    errorOutput_ = std::move(file);
    return true;
}

void ReportChannel::SendStatus(WorkerStatus status, const XStr &text)
{
    const std::lock_guard lock(mutex_);
    WriteStatus(status, text);
}

// Expects the caller to hold mutex_, as SendStatus and ForwardLines do.
void ReportChannel::WriteStatus(WorkerStatus status, const XStr &text)
{
    if (toParent_)   // PathToOS, since many texts are file names
        Write(output_, PathToOS(WorkerStatusLine{status, text}.Format()) + "\r\n");
}

void ReportChannel::Print(std::wstring_view text, bool lineEnd)
{
    if (silent_)
        return;
    const std::lock_guard lock(mutex_);
    Write(output_, PathToOS(text) + (lineEnd ? "\r\n" : ""));
}

// Reads the pipes itself, so an error written just before counts even if the thread hasn't woken
// yet.
bool ReportChannel::ForwardAndCheckErrors()
{
    ForwardLines();
    return hadErrors_;
}

bool ReportChannel::IsSourceDamaged()
{
    ForwardLines();
    return isSourceDamaged_;
}

void ReportChannel::ForwardLinesUntilStopped()
{
    SetCurrentThreadName("worker reports");
    pollfd sources[] = {{stop_.waitHandle(), POLLIN, 0},
                        {errors_.ReadFd(), POLLIN, 0},
                        {information_.ReadFd(), POLLIN, 0},
                        {damage_.ReadFd(), POLLIN, 0}};
    while (PollFor(sources, std::size(sources), WaitForever) >= 0 && !sources[0].revents)
        ForwardLines();
}

std::string ReportChannel::ForwardInformation(InformationPipe &pipe)
{
    pipe.UnfinishedLine += pipe.ReadAvailable();
    // Of "ab\ncd", "ab" is sent and "cd" waits for the next call. Without a line end, npos + 1 is
    // 0 and all of it waits.
    const size_t end = pipe.UnfinishedLine.rfind('\n') + 1;
    std::string lines = pipe.UnfinishedLine.substr(0, end);
    pipe.UnfinishedLine.erase(0, end);
    HideStatusWords(lines);
    if (end && toParent_)
        Write(output_, lines);
    else if (end && !silent_)
        Write(output_, "\r\n" + lines);
    // Returned even when nothing was written, since ForwardLines looks for damage in it.
    return lines;
}

void ReportChannel::ForwardLines()
{
    const std::lock_guard lock(mutex_);
    ForwardInformation(information_);
    std::string damage = ForwardInformation(damage_);
    for (const XStr &line : TakePipeLines(damage, true)) {
        isSourceDamaged_ = true;
        WriteStatus(WorkerStatus::DamagedSource, line);
    }
    // Errors aren't held back for a line end: any byte in this pipe counts at once.
    if (const std::string errors = errors_.ReadAvailable(); !errors.empty()) {
        hadErrors_ = true;
        Write(errorOutput_, errors);
    }
}

// Errors are ignored: the parent process has ended, and so RunControl ends this one.
void ReportChannel::Write(const clFD &output, std::string_view bytes)
{
    (void)WriteAll(output.fd(), bytes.data(), bytes.size());
}
