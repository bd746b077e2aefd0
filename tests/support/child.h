#pragma once

#include <csignal>
#include <functional>

#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>

// Runs a function in a separate process, so that it can change limits and permissions. Returns the result of
// the function.
inline bool RunInChild(const std::function<bool()> &function)
{
    const pid_t child = fork();
    if (child == 0)
        _exit(function() ? 0 : 1);
    int status = 0;
    return child > 0 && waitpid(child, &status, 0) == child && status == 0;
}

// Limits the size of files that the calling process writes. Writing more fails, as on a full disk.
inline void LimitFileSize(rlim_t size)
{
    const rlimit limit = {size, size};
    signal(SIGXFSZ, SIG_IGN);
    setrlimit(RLIMIT_FSIZE, &limit);
}

// Gives up root, for which file permissions have no effect, in the calling process.
inline void DropRootPrivileges()
{
    constexpr uid_t nobody = 65534;
    if (geteuid() == 0 && (setgid(nobody) != 0 || setuid(nobody) != 0))
        _exit(2);
}
