#include "core/threads/events.h"

#include "core/files/folders.h"

#include <cerrno>
#include <utility>

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

XEvent::XEvent(const XEvent &other)
{
    AttachDup(other.readEnd_, other.writeEnd_);
}

XEvent &XEvent::operator=(XEvent &&other) noexcept
{
    std::swap(ExistsBefore, other.ExistsBefore);
    std::swap(readEnd_, other.readEnd_);
    std::swap(writeEnd_, other.writeEnd_);
    return *this;
}

bool XEvent::Open(std::wstring_view name)
{
    Close();
    if (name.empty()) {
        int ends[2];
        if (!CreatePipe(ends, true))
            return false;
        readEnd_ = ends[0];
        writeEnd_ = ends[1];
        return true;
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
    readEnd_ = open(path.c_str(), O_RDONLY | O_NONBLOCK | O_CLOEXEC);
    writeEnd_ = open(path.c_str(), O_WRONLY | O_NONBLOCK | O_CLOEXEC);
    if (readEnd_ >= 0 && writeEnd_ >= 0)
        return true;
    Close();
    return false;
}

void XEvent::Attach(int readEnd, int writeEnd)
{
    Close();
    readEnd_ = readEnd;
    writeEnd_ = writeEnd;
    for (const int descriptor : {readEnd, writeEnd})
        if (descriptor >= 0)
            SetNonBlocking(descriptor);
}

bool XEvent::AttachDup(int readEnd, int writeEnd)
{
    Attach(DuplicateDescriptor(readEnd), DuplicateDescriptor(writeEnd));
    return (readEnd < 0 || readEnd_ >= 0) && (writeEnd < 0 || writeEnd_ >= 0);
}

void XEvent::Detach()
{
    readEnd_ = writeEnd_ = -1;
}

void XEvent::Close()
{
    CloseDescriptor(readEnd_);
    CloseDescriptor(writeEnd_);
    ExistsBefore = false;
}

void XEvent::Set()
{
    // If the write fails because the pipe is full, the event is set already.
    if (writeEnd_ >= 0 && !IsSet()) [[maybe_unused]]
        const ssize_t written = write(writeEnd_, "", 1);
}

void XEvent::Reset()
{
    char bytes[16];
    while (readEnd_ >= 0 && read(readEnd_, bytes, sizeof bytes) == sizeof bytes) {
    }
}

bool XEvent::IsSet() const
{
    return readEnd_ >= 0 && IsReadableNow(readEnd_);
}

bool XEvent::Wait(uint32_t timeoutMs) const
{
    if (readEnd_ < 0 && timeoutMs == WaitForever)
        return false;   // nobody can set it
    return WaitReadable(readEnd_, timeoutMs) == 1;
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
