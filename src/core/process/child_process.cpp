/*
 * Starts a child process, optionally connected by pipes, and makes sure that it is waited for. A
 * process id of 0 means that there is no child, or that its end was already collected; the wait
 * status outlives the id, so the exit code can still be read. Starting first closes a previous
 * child. Waiting closes the child's input, closing kills a child that exceeds the timeout, and
 * detaching leaves the final wait to a thread.
 */
#include "core/process/child_process.h"

#include "core/debug_log.h"
#include "core/threads/threads.h"

#include <algorithm>
#include <cerrno>
#include <csignal>
#include <cstdlib>

#include <sys/wait.h>
#include <unistd.h>

static std::vector<std::string> MakeEnvironment(std::map<std::string, std::string> added)
{
    const char *const debugging = getenv(DebugLogVariable);
    // emplace() keeps a value that the caller has set for this variable.
    if (IsDebugLogEnabled())
        added.emplace(DebugLogVariable, debugging ? debugging : "1");
    std::vector<std::string> entries;
    for (char **next = environ; *next; ++next) {
        const std::string entry = *next;
        const std::string name = entry.substr(0, entry.find('='));
        // Skips entries without "=", for which name and entry are equal, and names that are added
        // below, so that none occurs twice. The debug variable is passed on only through added.
        if (name != entry && name != DebugLogVariable && !added.contains(name))
            entries.push_back(entry);
    }
    for (const auto &[name, value] : added)
        entries.push_back(name + "=" + value);
    return entries;
}

bool XWorkerProcess::StartWithDescriptors(const XStrList &arguments, int input, int output, int errors)
{
    Close(EndTimeMs);
    waitStatus_ = -1;
    if (arguments.IsEmpty()) {
        errno = EINVAL;
        return false;
    }
    ChildProgram program;
    for (const XStr &argument : arguments)
        program.Arguments.push_back(PathToOS(argument));
    program.Environment = MakeEnvironment(m_env);
    program.Folder = PathToOS(m_folder);
    program.LeadsGroup = m_leadsGroup;
    const int streams[] = {input, output, errors};
    std::ranges::copy(streams, program.Streams);
    const pid_t child = StartChild(program);
    // A failed start gives a negative id, which is stored as 0 for no child.
    m_Process = std::max(child, 0);
    return child > 0;
}

bool XWorkerProcess::Start(const XStrList &arguments, int pipes, int input)
{
    Close(EndTimeMs);
    clPipe streams[3];
    // Bit i of pipes asks for a pipe on stream i: 0 is input, 1 output and 2 errors.
    for (int i = 0; i < 3; ++i)
        if ((pipes & (1 << i)) && !(streams[i] = clPipe::newPipe()).isOpen())
            return false;
    if (!StartWithDescriptors(arguments, pipes & InputPipe ? streams[0].fdRead() : input,
                              streams[1].fdWrite(), streams[2].fdWrite()))
        return false;
    // Set only now, because StartWithDescriptors() calls Close(), which closes these members.
    m_StdIn = streams[0].detachWrite();
    m_StdOut = streams[1].detachRead();
    m_StdErr = streams[2].detachRead();
    return true;
}

bool XWorkerProcess::Wait(uint32_t timeoutMs, int *exitCode)
{
    // A child that reads its input to the end would otherwise never finish. This happens even with
    // a timeout of 0, so all input must be written before.
    m_StdIn.close();
    const Deadline end(timeoutMs);
    bool ended = HasExited();
    if (!ended && timeoutMs > 0) {
        const clFD childEnd(OpenPidFd(m_Process));
        // A process descriptor becomes readable when the child ends, so one long wait is enough.
        // Without it, the child is checked every 10 ms: a timeout of 25 is split into about 10, 10
        // and 5.
        const uint32_t maxWaitMs = childEnd.isOpen() ? WaitForever : 10;
        while (!ended && end.Left() > 0) {
            WaitReadable(childEnd.fd(), std::min(end.Left(), maxWaitMs));
            ended = HasExited();
        }
    }
    if (ended && exitCode)
        *exitCode = ExitCode();
    return ended;
}

void XWorkerProcess::Close(uint32_t timeoutMs, int *exitCode)
{
    if (!Wait(timeoutMs, exitCode)) {
        kill(SignalTarget(), SIGKILL);
        // SIGKILL cannot be ignored; this wait collects the child, so that no zombie stays.
        Wait(WaitForever, exitCode);
    }
    ClosePipes();
}

void XWorkerProcess::Terminate(uint32_t timeoutMs)
{
    if (HasExited())
        return;
    // Saved now, because Wait() resets m_Process once the child has ended.
    const pid_t target = SignalTarget();
    kill(target, SIGTERM);
    if (!Wait(timeoutMs) || m_leadsGroup)   // the id of an ended child may be in use again
        kill(target, SIGKILL);              // also ends the child's own children
    Close(WaitForever);
}

void XWorkerProcess::Signal(int number) const
{
    if (m_Process > 0)
        kill(SignalTarget(), number);
}

void XWorkerProcess::Detach()
{
    ClosePipes();
    if (m_Process > 0)
        RunInDetachedThread([child = m_Process] { waitpid(child, nullptr, 0); });
    m_Process = 0;
}

// Returns the negative id for a process group, as kill() expects it.
pid_t XWorkerProcess::SignalTarget() const
{
    // Call this only while m_Process is positive: kill() with 0 would signal the caller's own
    // process group.
    return m_leadsGroup ? -m_Process : m_Process;
}

int XWorkerProcess::ExitCode() const
{
    return WIFEXITED(waitStatus_) ? WEXITSTATUS(waitStatus_) : -1;
}

bool XWorkerProcess::HasExited()
{
    if (m_Process == 0)
        return true;
    // If waitpid() fails, the status stays -1, which is no normal exit, so the child counts as
    // ended and ExitCode() gives -1.
    int status = -1;
    if (waitpid(m_Process, &status, WNOHANG) == 0)
        return false;
    waitStatus_ = status;
    // The system may reuse the id from here on, so it must not be signalled again.
    m_Process = 0;
    return true;
}

void XWorkerProcess::ClosePipes()
{
    m_StdIn.close();
    m_StdOut.close();
    m_StdErr.close();
}
