#include "core/threads/descriptors.h"

#include <algorithm>
#include <cerrno>
#include <climits>
#include <vector>

#include <fcntl.h>
#include <unistd.h>

static constexpr short Failed = POLLERR | POLLNVAL;

uint32_t Deadline::Left() const
{
    using namespace std::chrono;
    if (timeoutMs_ == WaitForever)
        return WaitForever;
    const int64_t passed = duration_cast<milliseconds>(steady_clock::now() - start_).count();
    return passed < timeoutMs_ ? timeoutMs_ - static_cast<uint32_t>(passed) : 0;
}

static int WaitFor(int descriptor, short events, short accepted, uint32_t timeoutMs)
{
    pollfd entry = {descriptor, events, 0};
    const int ready = PollFor(&entry, 1, timeoutMs);
    if (ready <= 0)
        return ready;
    return (entry.revents & accepted) && !(entry.revents & Failed) ? 1 : -1;
}

int WaitReadable(int descriptor, uint32_t timeoutMs)
{
    return WaitFor(descriptor, POLLIN, POLLIN | POLLHUP, timeoutMs);
}

int WaitWritable(int descriptor, uint32_t timeoutMs)
{
    return WaitFor(descriptor, POLLOUT, POLLOUT, timeoutMs);
}

bool IsReadableNow(int descriptor)
{
    return WaitReadable(descriptor, 0) == 1;
}

bool IsWritableNow(int descriptor)
{
    return WaitWritable(descriptor, 0) == 1;
}

int PollFor(pollfd *entries, size_t count, uint32_t timeoutMs)
{
    const Deadline end(timeoutMs);
    for (;;) {
        const uint32_t left = end.Left();
        const int ready = poll(
            entries, count, left == WaitForever ? -1 : static_cast<int>(std::min<uint32_t>(left, INT_MAX)));
        if (ready >= 0 || errno != EINTR)
            return ready;
    }
}

void EnlargePipe(int descriptor)
{
#ifdef F_SETPIPE_SZ
    fcntl(descriptor, F_SETPIPE_SZ, 1 << 20);
#else
    (void)descriptor;
#endif
}

bool WriteAll(int descriptor, const void *bytes, size_t count)
{
    for (auto next = static_cast<const char *>(bytes); count > 0;) {
        const ssize_t written = write(descriptor, next, count);
        if (written >= 0) {
            next += written;
            count -= static_cast<size_t>(written);
        } else if (errno == EAGAIN) {
            if (WaitWritable(descriptor, WaitForever) != 1)
                return false;
        } else if (errno != EINTR) {
            return false;
        }
    }
    return true;
}

int XWaitSet::Wait(int timeoutMs)
{
    std::set<int> all = Read;
    all.insert(Write.begin(), Write.end());
    all.insert(Error.begin(), Error.end());
    std::vector<pollfd> entries;
    for (const int descriptor : all) {
        const short events =
            (Read.contains(descriptor) ? POLLIN : 0) | (Write.contains(descriptor) ? POLLOUT : 0);
        entries.push_back({descriptor, events, 0});
    }
    const int ready = poll(entries.data(), entries.size(), timeoutMs);
    Read.clear();
    Write.clear();
    Error.clear();
    if (ready <= 0)
        return ready;
    for (const pollfd &entry : entries) {
        if (entry.revents & (POLLIN | POLLHUP))
            Read.insert(entry.fd);
        if (entry.revents & POLLOUT)
            Write.insert(entry.fd);
        if (entry.revents & Failed)
            Error.insert(entry.fd);
    }
    return ready;
}
