/*
 * Ends the helper process with a message, either on request or when a plug-in hangs. A process has
 * a single alarm, so Watchdog objects must not overlap: the first one destroyed would cancel it
 * for both.
 */
#include "plugin_host/plugin.h"

#include <csignal>
#include <cstdio>
#include <string_view>

#include <unistd.h>

// For builds with the address sanitizer: ignores how plug-ins free their memory.
extern "C" const char *__asan_default_options()
{
    return "detect_leaks=0:alloc_dealloc_mismatch=0:new_delete_type_mismatch=0";
}

void Fail(const std::string &message)
{
    std::fprintf(stderr, "%s\n", message.c_str());
    _exit(1);
}

Watchdog::Watchdog()
{
    // The handler may interrupt any code, so it uses write and _exit, which are allowed in signal
    // handlers.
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
