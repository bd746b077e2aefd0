#include "platform/process.h"

#include "platform/descriptor_owners.h"

#include <cerrno>
#include <condition_variable>
#include <csignal>
#include <filesystem>
#include <mutex>
#include <system_error>
#include <thread>

#include <fcntl.h>
#include <pthread.h>
#include <sys/prctl.h>
#include <sys/resource.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <unistd.h>

namespace
{

// The data of a program to start. All memory is allocated beforehand, because the new process must not
// allocate any.
struct Launch {
    Launch(const ChildProgram &program, int report);

    const ChildProgram &Program;
    std::vector<char *> Arguments;
    std::vector<char *> Environment;
    pid_t Parent = getpid();
    int Report;   // receives errno if starting fails; closed if it succeeds
};

std::vector<char *> PointersTo(const std::vector<std::string> &texts)
{
    std::vector<char *> pointers;
    for (const std::string &text : texts)
        pointers.push_back(const_cast<char *>(text.c_str()));
    pointers.push_back(nullptr);
    return pointers;
}

Launch::Launch(const ChildProgram &program, int report)
    : Program(program), Arguments(PointersTo(program.Arguments)),
      Environment(PointersTo(program.Environment)), Report(report)
{
}

bool ConnectStreams(const int (&streams)[3])
{
    // All descriptors are first duplicated to numbers above 2, because a source may have the number of
    // another target.
    int duplicates[3];
    for (int i = 0; i < 3; ++i) {
        const int source =
            streams[i] >= 0 ? streams[i] : open("/dev/null", (i == 0 ? O_RDONLY : O_WRONLY) | O_CLOEXEC);
        duplicates[i] = fcntl(source, F_DUPFD_CLOEXEC, 3);
        if (duplicates[i] < 0)
            return false;
    }
    return dup2(duplicates[0], 0) == 0 && dup2(duplicates[1], 1) == 1 && dup2(duplicates[2], 2) == 2;
}

// The signal handlers of the parent must not run in the child. SIGPIPE gets its default action, which
// programs expect.
void ResetSignals()
{
    for (int number = 1; number < NSIG; ++number) {
        struct sigaction action;
        if (sigaction(number, nullptr, &action) == 0 && (action.sa_handler != SIG_IGN || number == SIGPIPE))
            signal(number, SIG_DFL);
    }
    sigset_t none;
    sigemptyset(&none);
    sigprocmask(SIG_SETMASK, &none, nullptr);
}

// Runs in the new process, which still shares the memory of its parent after vfork(). It may therefore only
// make system calls: no allocation, no locks, no exceptions.
[[noreturn]] void BecomeProgram(const Launch &launch)
{
    prctl(PR_SET_PDEATHSIG, SIGKILL);
    if (getppid() != launch.Parent)
        _exit(127);   // the parent ended before prctl() was called
    if (launch.Program.LeadsGroup)
        setpgid(0, 0);
    const std::string &folder = launch.Program.Folder;
    if (ConnectStreams(launch.Program.Streams) && (folder.empty() || chdir(folder.c_str()) == 0)) {
        ResetSignals();
        execve(launch.Arguments[0], launch.Arguments.data(), launch.Environment.data());
    }
    const int error = errno;
    [[maybe_unused]] const ssize_t written = write(launch.Report, &error, sizeof error);
    _exit(127);
}

// PR_SET_PDEATHSIG kills a child when the *thread* that started it ends. One thread, which runs as long as
// the process, therefore starts all children.
class Starter
{
public:
    Starter()
    {
        signal(SIGPIPE, SIG_IGN);   // writing to a child that has exited must not end this process
        std::thread([this] { Run(); }).detach();
    }

    pid_t Start(const Launch &launch)
    {
        const std::lock_guard oneAtATime(callers_);
        std::unique_lock lock(mutex_);
        launch_ = &launch;
        changed_.notify_all();
        changed_.wait(lock, [this] { return !launch_; });
        errno = error_;
        return child_;
    }

private:
    void Run()
    {
        SetCurrentThreadName("child starter");
        sigset_t all;
        sigfillset(&all);
        pthread_sigmask(SIG_SETMASK, &all, nullptr);
        for (std::unique_lock lock(mutex_);;) {
            changed_.wait(lock, [this] { return launch_; });
            // fork() would copy the page tables, which takes long in a process that uses much memory.
            child_ = vfork();
            if (child_ == 0)
                BecomeProgram(*launch_);
            error_ = errno;
            launch_ = nullptr;
            changed_.notify_all();
        }
    }

    std::mutex callers_;
    std::mutex mutex_;
    std::condition_variable changed_;
    const Launch *launch_ = nullptr;
    pid_t child_ = -1;
    int error_ = 0;
};

}   // namespace

std::string FindOwnProgram()
{
    std::error_code error;
    return std::filesystem::read_symlink("/proc/self/exe", error);
}

static void Reap(pid_t child)
{
    while (waitpid(child, nullptr, 0) < 0 && errno == EINTR) {
    }
}

// Returns the errno that the new process reported, or 0 if its program was started.
static int ReadReport(int descriptor)
{
    int error = 0;
    while (read(descriptor, &error, sizeof error) < 0 && errno == EINTR) {
    }
    return error;
}

pid_t StartChild(const ChildProgram &program)
try {
    // Never destroyed, because its thread runs until the process ends.
    static Starter &starter = *new Starter;
    clPipe report = clPipe::newPipe();
    if (!report.isOpen())
        return -1;
    const pid_t child = starter.Start({program, report.fdWrite()});
    if (child < 0)
        return -1;
    report.closeWrite();   // so that reading ends when the new process has closed its own
    const int error = ReadReport(report.fdRead());
    if (error == 0)
        return child;
    Reap(child);
    errno = error;
    return -1;
} catch (const std::system_error &noThread) {
    errno = noThread.code().value();
    return -1;
}

int OpenPidFd(pid_t child)
{
    return static_cast<int>(syscall(SYS_pidfd_open, child, 0));
}

void RequestSigtermOnParentExit()
{
    prctl(PR_SET_PDEATHSIG, SIGTERM);
}

void SetCurrentThreadName(const std::string &name)
{
    pthread_setname_np(pthread_self(), name.substr(0, 15).c_str());
}

void SetThreadQosUtility()
{
    constexpr int utility = 10;
    if (getpriority(PRIO_PROCESS, 0) < utility)
        setpriority(PRIO_PROCESS, 0, utility);
}
