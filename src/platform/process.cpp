#include "platform/process.h"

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

// A program as the new process needs it, without any more memory to be had.
struct Launch {
    Launch(const ChildProgram &program, int report);

    const ChildProgram &Program;
    std::vector<char *> Arguments;
    std::vector<char *> Environment;
    pid_t Parent = getpid();
    int Report;   // takes the errno of a failed start, and closes with a successful one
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
    // All are duplicated above 2 first: the source of one may be the target of another.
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

// Handlers of the parent must not run here, and a closed pipe shall end the program as it usually does.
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

// Runs in the new process but in the memory of the old one: system calls only.
[[noreturn]] void BecomeProgram(const Launch &launch)
{
    // The places of the standard streams are needed for those.
    const int report = launch.Report > 2 ? launch.Report : fcntl(launch.Report, F_DUPFD_CLOEXEC, 3);
    prctl(PR_SET_PDEATHSIG, SIGKILL);
    if (getppid() != launch.Parent)
        _exit(127);   // it ended before the line above
    if (launch.Program.LeadsGroup)
        setpgid(0, 0);
    const std::string &folder = launch.Program.Folder;
    if (ConnectStreams(launch.Program.Streams) && (folder.empty() || chdir(folder.c_str()) == 0)) {
        ResetSignals();
        execve(launch.Arguments[0], launch.Arguments.data(), launch.Environment.data());
    }
    const int error = errno;
    [[maybe_unused]] const ssize_t written = write(report, &error, sizeof error);
    _exit(127);
}

// A child is killed when the *thread* that started it ends. So all are started by one thread, which lasts as
// long as the process.
class Starter
{
public:
    Starter()
    {
        signal(SIGPIPE, SIG_IGN);   // a child that ends before it has read everything must not end us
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
            // Unlike fork, this takes no longer when the process has much memory.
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

// What the new process reported before its program began; 0 when the program runs.
static int ReadReport(int descriptor)
{
    int error = 0;
    while (read(descriptor, &error, sizeof error) < 0 && errno == EINTR) {
    }
    return error;
}

pid_t StartChild(const ChildProgram &program)
try {
    static Starter &starter = *new Starter;   // never destroyed: its thread uses it to the last
    int report[2];
    if (pipe2(report, O_CLOEXEC) != 0)
        return -1;
    pid_t child = starter.Start({program, report[1]});
    int error = errno;
    close(report[1]);
    if (child > 0 && (error = ReadReport(report[0])) != 0) {
        Reap(child);
        child = -1;
    }
    close(report[0]);
    errno = error;
    return child;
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
    constexpr int Utility = 10;
    if (getpriority(PRIO_PROCESS, 0) < Utility)
        setpriority(PRIO_PROCESS, 0, Utility);
}
