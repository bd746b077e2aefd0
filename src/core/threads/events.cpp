#include "core/threads/events.h"

#include "core/files/folders.h"

#include <cerrno>
#include <utility>

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

clSignal::clSignal(clPipe pipe) : pipe_(std::move(pipe))
{
    if (isOpen())
        pipe_.setNonBlocking();
}

void clSignal::setState(bool set)
{
    if (set == state())
        return;
    char bytes[16] = {};
    if (set) {
        // Without a write end, only others can set the signal. A full pipe means that it is set already.
        [[maybe_unused]] const ssize_t written = write(pipe_.fdWrite(), bytes, 1);
        return;
    }
    while (read(waitHandle(), bytes, sizeof bytes) == sizeof bytes) {
    }
}

bool clSignal::wait(uint32_t timeoutMs) const
{
    if (!isOpen() && timeoutMs == WaitForever)
        return false;   // nobody can set it
    return WaitReadable(waitHandle(), timeoutMs) == 1;
}

clSignal clSignal::duplicate() const
{
    return clSignal({clFD::dupOf(pipe_.fdRead()), clFD::dupOf(pipe_.fdWrite())});
}

bool XEvent::Open(std::wstring_view name)
{
    Close();
    if (name.empty()) {
        signal_ = clSignal();
        return IsOpen();
    }
    const std::string path = PathToOS(MakeFifoPath(name));
    ExistsBefore = mkfifo(path.c_str(), 0600) != 0 && errno == EEXIST;
    return OpenFifo(path);
}

bool XEvent::CreateNew(std::wstring_view name)
{
    Close();
    const std::string path = PathToOS(MakeFifoPath(name));
    return mkfifo(path.c_str(), 0600) == 0 && OpenFifo(path);
}

bool XEvent::OpenFifo(const std::string &path)
{
    // Opening a FIFO for writing fails while it has no reader, so that the read end comes first.
    clFD readEnd(open(path.c_str(), O_RDONLY | O_NONBLOCK | O_CLOEXEC));
    clFD writeEnd(open(path.c_str(), O_WRONLY | O_NONBLOCK | O_CLOEXEC));
    if (readEnd.isOpen() && writeEnd.isOpen())
        signal_ = clSignal({std::move(readEnd), std::move(writeEnd)});
    return IsOpen();
}

void XEvent::Attach(clPipe pipe)
{
    signal_ = clSignal(std::move(pipe));
    ExistsBefore = false;
}

XStr XEvent::MakeFifoPath(std::wstring_view name)
{
    return GetTempFolder() + L"event-" + name;
}

int WaitForEvents(const XEvent &first, const XEvent &second, uint32_t timeoutMs)
{
    pollfd entries[] = {{first.Descriptor(), POLLIN, 0}, {second.Descriptor(), POLLIN, 0}};
    if (!first.IsOpen() && !second.IsOpen() && timeoutMs == WaitForever)
        return -1;
    const int ready = PollFor(entries, 2, timeoutMs);
    if (ready <= 0)
        return ready;
    for (int i = 0; i < 2; ++i)
        if (entries[i].revents & (POLLIN | POLLHUP))
            return i + 1;
    return -1;
}
