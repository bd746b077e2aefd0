/*
 * Loads plug-in libraries and ends the process on failures or hangs. Only one Watchdog may exist
 * at a time, as they share the alarm of the process.
 */
#include "plugin.h"

#include <csignal>
#include <cstdio>
#include <string_view>

#include <dlfcn.h>
#include <unistd.h>

void Fail(const std::string &message)
{
    std::fprintf(stderr, "%s\n", message.c_str());
    _exit(1);
}

void *LoadLibrary(const std::string &path)
{
    // Resolving all functions now makes a missing one a load error instead of a crash during a
    // later call.
    void *const library = dlopen(path.c_str(), RTLD_NOW | RTLD_LOCAL);
    if (!library)
        Fail(std::string("Could not load the plug-in: ") + dlerror());
    return library;
}

Watchdog::Watchdog()
{
    std::signal(SIGALRM, [](int) {
        constexpr std::string_view message = "The plug-in does not answer\n";
        [[maybe_unused]] const ssize_t written = write(STDERR_FILENO, message.data(), message.size());
        _exit(1);
    });
    alarm(60);
}

Watchdog::~Watchdog()
{
    alarm(0);
}
