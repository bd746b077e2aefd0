#include "core/threads/pipe_pair.h"

#include "core/text/text_lines.h"

#include <algorithm>
#include <cerrno>
#include <vector>

#include <sys/ioctl.h>
#include <unistd.h>

bool XPipePair::Create()
{
    clPipe pipe = clPipe::newPipe();
    read_ = pipe.detachRead();
    write_ = pipe.detachWrite();
    return read_.isOpen();
}

std::string XPipePair::ReadAvailable()
{
    int size = 0;
    if (!IsReadableNow(ReadFd()) || ioctl(ReadFd(), FIONREAD, &size) != 0)
        return {};
    std::string bytes(static_cast<size_t>(size), '\0');
    const ssize_t count = read(ReadFd(), bytes.data(), bytes.size());
    bytes.resize(static_cast<size_t>(std::max<ssize_t>(count, 0)));
    if (size == 0)
        read_.close();   // an empty pipe is readable only if nobody can write to it any more
    return bytes;
}

XStrList XPipePair::ReadLines()
{
    unfinishedLine_ += ReadAvailable();
    return TakePipeLines(unfinishedLine_, !read_.isOpen());
}

bool XPipePair::Write(std::span<const uint8_t> bytes, std::initializer_list<int> stopDescriptors)
{
    write_.setNonBlocking();
    std::vector<pollfd> entries = {{WriteFd(), POLLOUT, 0}};
    for (const int descriptor : stopDescriptors)
        entries.push_back({descriptor, POLLIN, 0});
    while (!bytes.empty()) {
        const bool isReady = PollFor(entries.data(), entries.size(), WaitForever) > 0;
        if (!isReady || std::ranges::any_of(entries.begin() + 1, entries.end(), &pollfd::revents))
            return false;
        const ssize_t count = write(WriteFd(), bytes.data(), bytes.size());
        if (count < 0 && errno != EAGAIN && errno != EINTR)
            return false;
        bytes = bytes.subspan(static_cast<size_t>(std::max<ssize_t>(count, 0)));
    }
    return true;
}
