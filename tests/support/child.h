#pragma once

#include <csignal>
#include <functional>

#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>

// Runs a function in a process of its own, whose limits and rights it may change. Gives what it answered.
inline bool RunInChild(const std::function<bool()> &function)
{
    const pid_t child = fork();
    if (child == 0)
        _exit(function() ? 0 : 1);
    int status = 0;
    return child > 0 && waitpid(child, &status, 0) == child && status == 0;
}

// For the calling process: no file can grow beyond the size, as if the disk were full.
inline void LimitFileSize(rlim_t size)
{
    const rlimit limit = {size, size};
    signal(SIGXFSZ, SIG_IGN);
    setrlimit(RLIMIT_FSIZE, &limit);
}

// For the calling process: permissions count, which they don't for the administrator.
inline void BecomeOrdinaryUser()
{
    constexpr uid_t nobody = 65534;
    if (geteuid() == 0 && (setgid(nobody) != 0 || setuid(nobody) != 0))
        _exit(2);
}
