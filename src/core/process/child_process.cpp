#include "core/process/child_process.h"

#include "core/debug_log.h"
#include "core/files/file.h"
#include "core/process/executable.h"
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
    if (IsDebugLogEnabled())
        added.emplace(DebugLogVariable, debugging ? debugging : "1");
    std::vector<std::string> entries;
    for (char **next = environ; *next; ++next) {
        const std::string entry = *next;
        const std::string name = entry.substr(0, entry.find('='));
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
    m_Process = std::max(child, 0);
    return child > 0;
}

bool XWorkerProcess::Start(const XStrList &arguments, int pipes, int input)
{
    Close(EndTimeMs);
    int parentEnds[3] = {-1, -1, -1};
    int theirs[3] = {input, -1, -1};
    bool ready = true;
    for (int stream = 0; stream < 3 && ready; ++stream) {
        int ends[2];
        if (!(pipes & (1 << stream)))
            continue;
        ready = CreatePipe(ends);
        parentEnds[stream] = ends[stream == 0 ? 1 : 0];
        theirs[stream] = ends[stream == 0 ? 0 : 1];
    }
    ready = ready && StartWithDescriptors(arguments, theirs[0], theirs[1], theirs[2]);

    const int error = errno;
    for (int stream = 0; stream < 3; ++stream) {
        if (pipes & (1 << stream))
            CloseDescriptor(theirs[stream]);
        if (!ready)
            CloseDescriptor(parentEnds[stream]);
    }
    m_StdIn = parentEnds[0];
    m_StdOut = parentEnds[1];
    m_StdErr = parentEnds[2];
    errno = error;
    return ready;
}

bool XWorkerProcess::Wait(uint32_t timeoutMs, int *exitCode)
{
    CloseDescriptor(m_StdIn);
    const Deadline end(timeoutMs);
    bool ended = HasExited();
    if (!ended && timeoutMs > 0) {
        int childEnd = OpenPidFd(m_Process);
        const uint32_t maxWaitMs = childEnd >= 0 ? WaitForever : 10;
        while (!ended && end.Left() > 0) {
            WaitReadable(childEnd, std::min(end.Left(), maxWaitMs));
            ended = HasExited();
        }
        CloseDescriptor(childEnd);
    }
    if (ended && exitCode)
        *exitCode = ExitCode();
    return ended;
}

void XWorkerProcess::Close(uint32_t timeoutMs, int *exitCode)
{
    if (!Wait(timeoutMs, exitCode)) {
        kill(SignalTarget(), SIGKILL);
        Wait(WaitForever, exitCode);
    }
    ClosePipes();
}

void XWorkerProcess::Terminate(uint32_t timeoutMs)
{
    if (HasExited())
        return;
    const pid_t target = SignalTarget();
    kill(target, SIGTERM);
    Wait(timeoutMs);
    kill(target, SIGKILL);   // also ends the child's own children
    Close(WaitForever);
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
    int status = -1;
    if (waitpid(m_Process, &status, WNOHANG) == 0)
        return false;
    waitStatus_ = status;
    m_Process = 0;
    return true;
}

void XWorkerProcess::ClosePipes()
{
    CloseDescriptor(m_StdIn);
    CloseDescriptor(m_StdOut);
    CloseDescriptor(m_StdErr);
}

XStrList MakeWorkerArguments(std::wstring_view commandFile)
{
    XStrList arguments;
    arguments.Add(GetExecutablePath());
    arguments.Add(L"-coreconverter");
    arguments.Add(L"-qxcmd=" + XStr(commandFile));
    return arguments;
}

bool WriteWideTextFile(std::wstring_view path, std::wstring_view text)
{
    XFile file;
    return file.Create(path) && file.Write(text.data(), text.size() * sizeof(wchar_t)) && file.Close();
}
