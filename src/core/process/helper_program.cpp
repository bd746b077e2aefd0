/*
 * Runs one child process and moves data through its pipes. Exchange is the centre: it polls the
 * pipes together with the quit and abort descriptors and makes at most one transfer per stream,
 * while the other functions call it with their own limits and timeouts. Output and error text
 * collect in buffers, each with a mark for the part already handed out. A stop that Exchange
 * notices stays recorded in stopped_. Finish ends a run by closing the input, waiting, draining
 * the pipes of an exited program and closing the process.
 */
#include "core/process/helper_program.h"

#include "core/files/files.h"
#include "core/process/executable.h"
#include "core/text/text_lines.h"
#include "core/threads/abort.h"
#include "platform/process.h"

#include <algorithm>
#include <cerrno>
#include <csignal>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <utility>

#include <fcntl.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

static constexpr size_t NoLimit = SIZE_MAX;

bool HelperProgram::Start(XStrList arguments, const HelperSetup &setup)
{
    // Keeps the name as given for messages, because arguments[0] is replaced by the path found.
    name_ = arguments.IsEmpty() ? XStr() : arguments[0];
    quit_ = setup.QuitDescriptor;
    inputTimeoutMs_ = setup.InputTimeoutMs;
    outputTimeoutMs_ = setup.OutputTimeoutMs;
    stopTimeMs_ = setup.StopTimeMs;
    process_.m_folder = setup.Folder;
    process_.m_env = setup.Environment;
    process_.m_leadsGroup = setup.LeadsGroup;
    clFD input;
    if (!setup.InputFile.IsEmpty()) {
        input = clFD(open(PathToOS(setup.InputFile).c_str(), O_RDONLY | O_CLOEXEC));
        if (!input.isOpen()) {
            startError_ = errno;
            return false;
        }
    }
    if (!arguments.IsEmpty())
        arguments[0] = FindHelperProgram(name_);
    // Standard error always gets a pipe, since GetFailureText quotes its last lines.
    const int pipes = XWorkerProcess::ErrorPipe | (setup.FeedInput ? XWorkerProcess::InputPipe : 0) |
                      (setup.CatchOutput ? XWorkerProcess::OutputPipe : 0);
    const bool started = process_.Start(arguments, pipes, input.fd());
    startError_ = started ? 0 : errno;
    if (setup.FeedInput && started) {
        // A pipe is reported as writable even if only part of the data fits. A blocking write
        // would then wait for the program, which may itself be waiting for its output to be read.
        process_.m_StdIn.setNonBlocking();
        EnlargePipe(process_.m_StdIn.fd());
    }
    if (setup.CatchOutput && setup.MayRunAhead && started)
        EnlargePipe(process_.m_StdOut.fd());
    return started;
}

template <class Bytes>
static void Receive(clFD &source, Bytes &bytes)
{
    typename Bytes::value_type buffer[65536];   // a buffer of another type would be appended byte by byte
    // A count of 0 means that no writer is left. Closing the stream then ends the loops that test
    // isOpen(). After EINTR it stays open, and the next round tries again.
    const ssize_t count = read(source.fd(), buffer, sizeof buffer);
    if (count > 0)
        bytes.insert(bytes.end(), buffer, buffer + count);
    else if (count == 0 || errno != EINTR)
        source.close();
}

void HelperProgram::Feed(std::span<const char> &input)
{
    // A pipe may accept only part of the data. The span keeps the rest, and callers judge progress
    // by its size.
    const ssize_t written = write(process_.m_StdIn.fd(), input.data(), input.size());
    if (written >= 0)
        input = input.subspan(static_cast<size_t>(written));
    else if (errno != EAGAIN && errno != EINTR)
        process_.m_StdIn.close();   // the program has stopped reading
}

// Waits until one of the streams is ready, then transfers its data. Stops reading output while more than
// outputLimit bytes are pending. Returns false after the timeout, and when the work has to stop.
bool HelperProgram::Exchange(std::span<const char> &input, size_t outputLimit, uint32_t timeoutMs,
                             int childEnd)
{
    // These are indexes into entries, so both lists must keep the same order. poll() ignores
    // negative descriptors, which is how a stream is left out of a round.
    enum { Quit, Abort, Input, Output, Errors, End, Count };
    // The limit is tested before reading, so one read can exceed it by almost 64 KiB.
    const bool wantsOutput = output_.size() - outputRead_ < outputLimit;
    pollfd entries[Count] = {
        {quit_, POLLIN, 0},
        {KL::abortFd(), POLLIN, 0},
        {input.empty() ? -1 : process_.m_StdIn.fd(), POLLOUT, 0},
        {wantsOutput ? process_.m_StdOut.fd() : -1, POLLIN, 0},
        {process_.m_StdErr.fd(), POLLIN, 0},
        {childEnd, POLLIN, 0},
    };
    if (PollFor(entries, Count, timeoutMs) <= 0)
        return false;
    // A stop takes precedence over data: whatever is ready stays in the pipes.
    if (entries[Quit].revents || entries[Abort].revents) {
        stopped_ = true;
        return false;
    }
    // Any event counts, including a hang-up or an error, because only the transfer itself finds
    // out that a stream has ended and closes it.
    if (entries[Input].revents)
        Feed(input);
    if (entries[Output].revents)
        Receive(process_.m_StdOut, output_);
    if (entries[Errors].revents) {
        Receive(process_.m_StdErr, errors_);
        constexpr size_t maxErrorText = 4 << 20;
        // Beyond 4 MiB the oldest 2 MiB are dropped, and the mark moves along: 3 MiB becomes 1
        // MiB, while 1 MiB becomes 0 because untaken text was lost too.
        if (errors_.size() > maxErrorText) {
            errors_.erase(0, maxErrorText / 2);
            errorsRead_ -= std::min(errorsRead_, maxErrorText / 2);
        }
    }
    return true;
}

bool HelperProgram::Write(const void *bytes, size_t count)
{
    // The timeout applies to each round and not to the whole transfer. Traffic on another stream
    // also completes a round.
    std::span<const char> input(static_cast<const char *>(bytes), count);
    std::span<const char> nothing;
    constexpr size_t smallTransfer = 1 << 13;
    for (size_t left = count;
         left > 0 && process_.m_StdIn.isOpen() && Exchange(input, NoLimit, inputTimeoutMs_);
         left = input.size()) {
        // Some programs read only a little at a time. Waiting a moment avoids waking up for each read.
        if (!input.empty() && left - input.size() <= smallTransfer)
            Exchange(nothing, NoLimit, 5);
    }
    // If the pipe is still open and nobody asked to stop, the remaining bytes are put down to the
    // timeout.
    outOfTime_ = !input.empty() && process_.m_StdIn.isOpen() && !stopped_;
    return input.empty();
}

size_t HelperProgram::Read(void *buffer, size_t count)
{
    std::span<const char> nothing;
    Deadline end(outputTimeoutMs_);
    while (output_.size() - outputRead_ < count && process_.m_StdOut.isOpen()) {
        const size_t before = output_.size();
        const bool moved = Exchange(nothing, count, end.Left());
        // Exchange also returns true when only error text arrived. Therefore just a growing
        // output_ restarts the timeout, which limits the silence and not the total time.
        if (output_.size() > before) {
            end = Deadline(outputTimeoutMs_);
        } else if (!moved || end.Left() == 0) {
            outOfTime_ = !stopped_ && process_.m_StdOut.isOpen();
            break;
        }
    }
    count = std::min(count, output_.size() - outputRead_);
    std::copy_n(output_.data() + outputRead_, count, static_cast<uint8_t *>(buffer));
    outputRead_ += count;
    // Waiting until more than half has been read avoids moving the rest after each small read.
    // With 100 bytes in the buffer, a mark of 50 changes nothing, and 51 discards.
    if (outputRead_ > output_.size() / 2)
        DiscardReadOutput();
    return count;
}

XMem HelperProgram::TakeOutput()
{
    std::span<const char> nothing;
    Exchange(nothing, NoLimit, 0);
    // This also resets the mark, which would otherwise point beyond the emptied buffer.
    DiscardReadOutput();
    return std::exchange(output_, {});
}

void HelperProgram::DiscardReadOutput()
{
    output_.erase(output_.begin(), output_.begin() + static_cast<std::ptrdiff_t>(outputRead_));
    outputRead_ = 0;
}

XStrList HelperProgram::TakeErrorLines(size_t outputLimit)
{
    std::span<const char> nothing;
    Exchange(nothing, outputLimit, 0);
    std::string untaken = errors_.substr(errorsRead_);
    // Whatever remains in untaken counts as not yet taken: with 100 bytes received and 10
    // remaining, the mark becomes 90. The text itself stays in errors_ for GetFailureText.
    const XStrList lines = TakePipeLines(untaken, !process_.m_StdErr.isOpen());
    errorsRead_ = errors_.size() - untaken.size();
    return lines;
}

bool HelperProgram::WaitForExit(uint32_t timeoutMs)
{
    const Deadline end(timeoutMs);
    std::span<const char> nothing;
    const clFD childEnd(OpenPidFd(process_.m_Process));
    // A pidfd becomes readable when the process exits and so ends the wait. Without one, the loop
    // has to look every 10 ms.
    const uint32_t maxWaitMs = childEnd.isOpen() ? WaitForever : 10;
    while (!process_.HasExited() && !stopped_) {
        if (end.Left() == 0)
            return false;
        Exchange(nothing, NoLimit, std::min(end.Left(), maxWaitMs), childEnd.fd());
    }
    // Also reached after a stop, when the program may still be running. Finish therefore tests
    // HasExited() again.
    return true;
}

void HelperProgram::SuspendUntilReadable(int descriptor)
{
    process_.Signal(SIGSTOP);
    // Polls directly instead of through Exchange, so stopped_ isn't set here; the next Exchange
    // notices the stop.
    pollfd entries[] = {{descriptor, POLLIN, 0}, {quit_, POLLIN, 0}, {KL::abortFd(), POLLIN, 0}};
    PollFor(entries, std::size(entries), WaitForever);
    process_.Signal(SIGCONT);
}

int64_t HelperProgram::GetReadPosition(const XStr &path) const
{
    namespace fs = std::filesystem;
    const fs::path process = "/proc/" + std::to_string(process_.m_Process);
    std::error_code error;
    for (fs::directory_iterator entry(process / "fd", error), end; !error && entry != end;
         entry.increment(error)) {
        std::error_code closed;   // meanwhile
        // Compares the files themselves, so another path to the same file matches too.
        if (!fs::equivalent(entry->path(), PathToOS(path), closed))
            continue;
        std::ifstream information(process / "fdinfo" / entry->path().filename());
        std::string name;
        int64_t position;
        // The file begins with a line such as "pos: 4096", which gives 4096.
        if (information >> name >> position && name == "pos:")
            return position;
    }
    return -1;
}

bool HelperProgram::Finish(uint32_t timeoutMs)
{
    process_.m_StdIn.close();
    // If Read or Write has already run out of time, the program isn't given another wait.
    outOfTime_ = outOfTime_ || !WaitForExit(timeoutMs);
    std::span<const char> nothing;
    if (stopped_ && stopTimeMs_ > 0)
        Terminate();
    if (process_.HasExited()) {
        // The program has ended after all, so its exit status decides and not an earlier timeout.
        outOfTime_ = false;
        // Ends as soon as nothing is ready, so a silent process that inherited the pipes can't
        // delay it.
        while (Exchange(nothing, NoLimit, 0)) {
        }
    }
    Kill();
    return !stopped_ && ExitCode() == 0;
}

// Asks the program to exit, and waits for that. Its output is received, so that it can't block.
void HelperProgram::Terminate()
{
    const KL::noAbortScope uninterrupted;
    // A quit descriptor that is still readable would end each Exchange before it receives
    // anything.
    quit_ = -1;
    if (!process_.HasExited())
        kill(process_.m_Process, SIGTERM);
    const Deadline end(stopTimeMs_);
    std::span<const char> nothing;
    while (!process_.HasExited() && end.Left() > 0)
        Exchange(nothing, NoLimit, std::min(end.Left(), 10u));
}

void HelperProgram::Kill()
{
    process_.Close(0);
}

// Returns the lines as a terminal would show them: a carriage return overwrites the line, as progress
// displays do.
static XStrList SplitTerminalLines(std::string_view text)
{
    XStrList lines;
    while (!text.empty()) {
        std::string_view line = text.substr(0, text.find('\n'));
        text.remove_prefix(std::min(line.size() + 1, text.size()));
        // Must come before the next step, which would otherwise empty a line that ends in a
        // carriage return. "10%\r50%\r" becomes "10%\r50%" here and then "50%".
        line = line.substr(0, line.find_last_not_of(" \r") + 1);
        line.remove_prefix(line.find_last_of('\r') + 1);
        if (!line.empty())
            lines.Add(PathFromOS(line));
    }
    return lines;
}

XStr HelperProgram::GetFailureText() const
{
    if (startError_)
        return XStr::Printf(L"Could not start '%s': %s", name_, GetErrnoText(startError_));
    XStr text;
    const int status = process_.WaitStatus();
    // Stops and timeouts come first, because the status may then merely show how Finish ended the
    // program.
    if (stopped_)
        text = XStr::Printf(L"'%s' was stopped", name_);
    else if (outOfTime_)
        text = XStr::Printf(L"'%s' did not end in time", name_);
    else if (WIFSIGNALED(status))
        text = XStr::Printf(L"'%s' was ended by signal %d", name_, WTERMSIG(status));
    else
        text = XStr::Printf(L"'%s' ended with status %d", name_, ExitCode());

    constexpr size_t lastWords = 3;
    const XStrList lines = SplitTerminalLines(errors_);
    // Of five lines this starts at index 2; with fewer than three it starts at 0.
    for (size_t i = lines.Count() - std::min(lines.Count(), lastWords); i < lines.Count(); ++i)
        text += L"; " + lines[i];
    return text;
}

static bool IsProgram(const XStr &path)
{
    const std::string name = PathToOS(path);
    struct stat status;
    // Folders can pass the X_OK test as well, hence the test for a regular file.
    return stat(name.c_str(), &status) == 0 && S_ISREG(status.st_mode) && access(name.c_str(), X_OK) == 0;
}

XStr FindHelperProgram(std::wstring_view name)
{
    if (name.find(L'/') != name.npos)
        return XStr(name);
    // Searched in this order, so the application's own helpers win over those in PATH.
    XStrList folders = GetResourceFolders();
    if (const char *path = getenv("PATH"))
        folders.Append(XStrList(PathFromOS(path), L":"));
    for (const XStr &folder : folders) {
        const XStr path = AppendPathComponent(folder, name);
        // Relative entries of PATH are skipped; their meaning would depend on the working folder.
        if (folder.StartsWith(L"/") && IsProgram(path))
            return path;
    }
    // Nothing was found, so the failure shows up when the caller starts this path.
    return GetExecutableFolder() + name;
}

int RunShellCommand(XStrList arguments)
{
    if (!arguments.IsEmpty())
        arguments[0] = FindHelperProgram(arguments[0]);
    XWorkerProcess process;
    if (!process.StartWithDescriptors(arguments, 0, 1, 2))
        return -1;
    process.Wait(WaitForever);
    return process.WaitStatus();
}
