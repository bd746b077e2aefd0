/*
 * Manages the two descriptors of a pipe and moves bytes or text lines through them. An end that is
 * absent is -1, and one flag for both ends tells whether closing the object also closes the
 * descriptors. Reading takes just what is there and keeps an unfinished line for the next call,
 * while writing waits for room until all is written, an error occurs or an abort is signalled.
 */
#include "core/pipe_pair.h"

#include "core/abort.h"

#include <cerrno>
#include <utility>

#include <unistd.h>

bool XPipePair::Create(bool inheritable)
{
    Close();
    int ends[2];
    if (!CreatePipe(ends))
        return false;
    // If SetInheritable() fails below, the ends stay open and owned until Close().
    readEnd_ = ends[0];
    writeEnd_ = ends[1];
    owned_ = true;
    return !inheritable || (SetInheritable(readEnd_, true) && SetInheritable(writeEnd_, true));
}

void XPipePair::Attach(int readEnd, int writeEnd)
{
    // Has to come first, while owned_ still describes the old ends.
    Close();
    readEnd_ = readEnd;
    writeEnd_ = writeEnd;
    owned_ = false;
}

void XPipePair::Close()
{
    CloseRead();
    CloseWrite();
}

void XPipePair::CloseRead()
{
    const int descriptor = ReleaseReadFd();
    if (owned_ && descriptor >= 0)
        close(descriptor);
    // The rest of an old line must not be joined to data from the next pipe.
    unfinishedLine_.clear();
}

void XPipePair::CloseWrite()
{
    const int descriptor = ReleaseWriteFd();
    if (owned_ && descriptor >= 0)
        close(descriptor);
}

int XPipePair::ReleaseReadFd()
{
    return std::exchange(readEnd_, -1);
}

int XPipePair::ReleaseWriteFd()
{
    return std::exchange(writeEnd_, -1);
}

XMem XPipePair::ReadAvailable(bool *ended)
{
    constexpr size_t Piece = 65536;
    XMem bytes;
    while (readEnd_ >= 0 && IsReadableNow(readEnd_)) {
        const size_t used = bytes.size();
        bytes.resize(used + Piece);
        const ssize_t count = read(readEnd_, bytes.data() + used, Piece);
        // Cuts the buffer back to what was really read; on an error or at the end, nothing is
        // added.
        bytes.resize(used + static_cast<size_t>(count > 0 ? count : 0));
        if (count > 0 || (count < 0 && (errno == EINTR || errno == EAGAIN)))
            continue;
        // Reached at the end of the data and on lasting errors. Otherwise ended is left untouched,
        // so the caller has to initialize it.
        if (ended)
            *ended = true;
        break;
    }
    return bytes;
}

bool XPipePair::ReadLines(XStrList &lines, bool *ended)
{
    bool atEnd = false;
    const XMem bytes = ReadAvailable(&atEnd);
    std::string text = std::exchange(unfinishedLine_, {});
    text.append(bytes.begin(), bytes.end());
    const bool any = !bytes.empty() || (atEnd && !text.empty());

    size_t start = 0;
    // Only "\r\n" ends a line. "a\r\nb" adds "a" and keeps "b"; if "c\r\n" comes next, "bc" is
    // added.
    for (size_t end; (end = text.find("\r\n", start)) != std::string::npos; start = end + 2)
        lines.Add(XStr::FromUTF8(std::string_view(text).substr(start, end - start)));
    if (!atEnd)
        unfinishedLine_ = text.substr(start);
    else if (start < text.size())
        lines.Add(XStr::FromUTF8(std::string_view(text).substr(start)));
    if (ended)
        *ended = atEnd;
    return any;
}

bool XPipePair::Write(const void *bytes, size_t count, int abortDescriptor)
{
    const int aborted = KL::abortFd();
    if (abortDescriptor < 0 && aborted < 0)
        return WriteAll(writeEnd_, bytes, count);

    // Poll reports room for some bytes only. A blocking write of more could hang and miss the
    // abort.
    SetNonBlocking(writeEnd_);
    for (auto next = static_cast<const char *>(bytes); count > 0;) {
        // Poll ignores negative descriptors, so either abort source may be absent.
        pollfd entries[] = {{writeEnd_, POLLOUT, 0}, {abortDescriptor, POLLIN, 0}, {aborted, POLLIN, 0}};
        if (PollFor(entries, 3, WaitForever) < 0 || entries[1].revents || entries[2].revents)
            break;
        const ssize_t written = write(writeEnd_, next, count);
        if (written < 0 && errno != EAGAIN && errno != EINTR)
            break;
        if (written > 0) {
            next += written;
            count -= static_cast<size_t>(written);
        }
    }
    // Keeps the reason of a failure, as ClearNonBlocking() may change errno.
    const int error = errno;
    ClearNonBlocking(writeEnd_);
    errno = error;
    return count == 0;
}
