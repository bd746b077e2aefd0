#include "core/threads/waits.h"

#include <algorithm>
#include <cerrno>
#include <climits>
#include <vector>

namespace KL
{

// Returns the timeout for poll(). Short times are rounded up, because a timeout of 0 would not wait at all.
static int ToMilliseconds(double seconds)
{
    if (seconds < 0)
        return -1;
    return seconds == 0 ? 0 : static_cast<int>(std::clamp(seconds * 1000 + 0.5, 1.0, double{INT_MAX}));
}

int64_t waitForAny(std::initializer_list<const waitable *> list, double seconds)
{
    // The aborter is first in the list, so that it has priority over events that are set at the same time.
    std::vector<pollfd> entries = {{abortFd(), POLLIN, 0}};
    for (const waitable *one : list)
        entries.push_back({one->descriptor(), POLLIN, 0});
    if (PollFor(entries.data(), entries.size(), static_cast<uint32_t>(ToMilliseconds(seconds))) <= 0)
        return -1;
    const auto ready = std::ranges::find_if(entries, [](const pollfd &entry) { return entry.revents != 0; });
    if (ready == entries.begin())
        throw user_abort();
    return ready - entries.begin() - 1;
}

bool waitFor(const waitable &one, double seconds)
{
    return waitForAny({&one}, seconds) == 0;
}

void abortableSleep(double seconds)
{
    waitForAny({}, seconds);
}

void abortableYield()
{
    abortableSleep(0.001);
}

bool fdSelect::wait(double seconds)
{
    const int aborted = abortFd();
    if (aborted >= 0)
        Read.insert(aborted);
    const int ready = Wait(ToMilliseconds(seconds));
    if (ready < 0 && errno == EINTR)
        throw function_interrupted();
    if (ready < 0)
        throw network_error();
    if (Read.erase(aborted))
        throw user_abort();
    return ready > 0;
}

void fdSelect::waitOrTimeout(double seconds)
{
    if (!wait(seconds))
        throw network_error_timeout();
}

bool isReadable(int descriptor)
{
    fdSelect select;
    select.Read.insert(descriptor);
    select.wait(0);
    return select.Read.contains(descriptor);
}

bool isWritable(int descriptor)
{
    fdSelect select;
    select.Write.insert(descriptor);
    select.wait(0);
    return select.Write.contains(descriptor);
}

void checkDescriptorError(int descriptor)
{
    fdSelect select;
    select.Error.insert(descriptor);
    select.wait(0);
    if (select.Error.contains(descriptor))
        throw network_error();
}

}   // namespace KL
