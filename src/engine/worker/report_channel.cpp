#include "engine/worker/report_channel.h"

#include "core/debug_log.h"
#include "core/text/text_lines.h"
#include "platform/process.h"

#include <algorithm>
#include <stdexcept>

#include <fcntl.h>
#include <unistd.h>

namespace
{

std::string ReadPipe(int descriptor)
{
    std::string bytes;
    char piece[4096];
    for (ssize_t count; (count = read(descriptor, piece, sizeof piece)) > 0;)
        bytes.append(piece, static_cast<size_t>(count));
    return bytes;
}

// Only the worker writes status lines. In a module's message the same words come from a file name or a tag.
void HideStatusWords(std::string &text)
{
    const std::string words = PathToOS(WorkerStatusLine::ReservedWords);
    for (size_t at = 0; (at = text.find(words, at)) != text.npos; at += words.size())
        text[at + words.size() - 1] = ';';
}

// Duplicates the stream's descriptor, and redirects the stream itself to /dev/null for libraries that write
// to it.
void RedirectStream(int &stream)
{
    const int own = DuplicateDescriptor(stream);
    const int nowhere = open("/dev/null", O_WRONLY | O_CLOEXEC);
    if (own < 0 || nowhere < 0)
        throw std::runtime_error("cannot redirect the standard streams");
    dup2(nowhere, stream);
    close(nowhere);
    stream = own;
}

}   // namespace

ReportChannel::ReportChannel()
{
    if (!CreatePipe(errors_) || !CreatePipe(information_.Ends) || !CreatePipe(damage_.Ends) ||
        !CreatePipe(stop_))
        throw std::runtime_error("cannot create the report pipes");
    SetNonBlocking(errors_[0]);
    SetNonBlocking(information_.Ends[0]);
    SetNonBlocking(damage_.Ends[0]);
    report_.hFileError = errors_[1];
    report_.hFileInfo = information_.Ends[1];
    if (IsDebugLogEnabled()) {
        debugLog_ =
            open(PathToOS(MakeDebugLogPath()).c_str(), O_WRONLY | O_CREAT | O_TRUNC | O_CLOEXEC, 0600);
        report_.hFileDebug = debugLog_;
    }
    sourceReport_ = report_;
    sourceReport_.hFileDamage = damage_.Ends[1];
    thread_ = std::thread(&ReportChannel::ForwardLinesUntilStopped, this);
}

ReportChannel::~ReportChannel()
{
    CloseDescriptor(stop_[1]);
    thread_.join();
    ForwardLines();
    for (int *descriptor : {&errors_[0], &errors_[1], &information_.Ends[0], &information_.Ends[1],
                            &damage_.Ends[0], &damage_.Ends[1], &stop_[0], &debugLog_})
        CloseDescriptor(*descriptor);
}

void ReportChannel::ConnectToParent()
{
    const std::lock_guard lock(mutex_);
    RedirectStream(output_);
    RedirectStream(errorOutput_);
    toParent_ = true;
    silent_ = true;
}

bool ReportChannel::SendErrorsTo(const XStr &path)
{
    const int file = open(PathToOS(path).c_str(), O_WRONLY | O_CREAT | O_TRUNC | O_CLOEXEC, 0666);
    if (file < 0)
        return false;
    const std::lock_guard lock(mutex_);
    errorOutput_ = file;
    return true;
}

void ReportChannel::SendStatus(WorkerStatus status, const XStr &text)
{
    const std::lock_guard lock(mutex_);
    WriteStatus(status, text);
}

void ReportChannel::WriteStatus(WorkerStatus status, const XStr &text)
{
    if (!toParent_)
        return;
    std::string line = PathToOS(WorkerStatusLine{status, text}.Format());   // file names are bytes
    std::ranges::replace_if(
        line, [](char c) { return c == '\r' || c == '\n'; }, ' ');
    Write(output_, line + "\r\n");
}

void ReportChannel::Print(std::wstring_view text, bool lineEnd)
{
    if (silent_)
        return;
    const std::lock_guard lock(mutex_);
    Write(output_, PathToOS(text) + (lineEnd ? "\r\n" : ""));
}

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
    pollfd sources[] = {{stop_[0], POLLIN, 0},
                        {errors_[0], POLLIN, 0},
                        {information_.Ends[0], POLLIN, 0},
                        {damage_.Ends[0], POLLIN, 0}};
    while (PollFor(sources, std::size(sources), WaitForever) >= 0 && !sources[0].revents)
        ForwardLines();
}

std::string ReportChannel::ForwardInformation(InformationPipe &pipe)
{
    pipe.UnfinishedLine += ReadPipe(pipe.Ends[0]);
    const size_t end = pipe.UnfinishedLine.rfind('\n') + 1;
    std::string lines = pipe.UnfinishedLine.substr(0, end);
    pipe.UnfinishedLine.erase(0, end);
    HideStatusWords(lines);
    if (end && toParent_)
        Write(output_, lines);
    else if (end && !silent_)
        Write(output_, "\r\n" + lines);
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
    if (const std::string errors = ReadPipe(errors_[0]); !errors.empty()) {
        hadErrors_ = true;
        Write(errorOutput_, errors);
    }
}

// Errors are ignored: the parent process has ended, and so RunControl ends this one.
void ReportChannel::Write(int descriptor, std::string_view bytes)
{
    WriteAll(descriptor, bytes.data(), bytes.size());
}
