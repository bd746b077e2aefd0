/*
 * Implements a TCP stream whose socket never blocks: waiting happens in WaitSocket, which polls
 * the socket together with the thread's abort descriptor. Timeouts, aborts and a stopped throttle
 * leave it as exceptions. Reads and writes wait, try one recv or send, and wait again if it would
 * block. Connecting walks through the resolved addresses until one works. Separate helpers repeat
 * failed actions and enforce the user's online setting.
 */
#include "net/net_stream.h"

#include "core/settings/global_options.h"
#include "core/threads/waits.h"
#include "net/resolver.h"

#include <cerrno>
#include <cmath>
#include <system_error>

#include <netinet/in.h>
#include <netinet/tcp.h>

namespace KL
{

// Limits one send, so that a long write returns to the wait, and thus to the throttle, between
// pieces: 40000 bytes need at least three, 16384 + 16384 + 7232.
constexpr size_t MaxWriteSize = 16384;

static network_error SystemError(int number)
{
    return network_error(std::system_category().message(number));   // "Connection refused"
}

static network_error_connect ConnectError(const network_error &cause)
{
    return network_error_connect(std::string("could not connect: ") + cause.what());
}

// EINPROGRESS comes from connect. EINTR is included so that an interrupted call is simply tried
// again.
static bool WouldBlock()
{
    return errno == EAGAIN || errno == EINPROGRESS || errno == EINTR;
}

// Returns the events reported by poll(). Socket errors are ignored here: the next read or write returns them,
// after the data that was received before.
static short WaitSocket(const socketRecord &socket, short events)
{
    if (!socket.descriptor.isOpen())
        throw network_error();
    pollfd entries[] = {{abortFd(), POLLIN, 0}, {socket.descriptor.fd(), events, 0}};
    constexpr uint32_t throttleIntervalMs = 50;
    // Without a throttle, one poll may last the whole timeout. With one, a timeout of 0.125 s is
    // split into polls of about 50, 50 and 25 ms, and Pause is asked before each.
    const uint32_t stepMs = socket.throttle ? throttleIntervalMs : WaitForever;
    // Rounding up keeps a tiny positive timeout from becoming 0 ms.
    const Deadline end(socket.timeout < 0 ? WaitForever
                                          : static_cast<uint32_t>(std::ceil(socket.timeout * 1000)));
    int ready;
    // The loop polls at least once, so a socket that is ready is noticed even with a timeout of 0.
    do {
        if (socket.throttle && !socket.throttle->Pause())
            throw network_error("the transfer was stopped");
        ready = PollFor(entries, 2, std::min(end.Left(), stepMs));
    } while (ready == 0 && end.Left() > 0);
    if (ready < 0)
        throw SystemError(errno);
    if (ready == 0)
        throw network_error_timeout();
    // Checked before the socket's events, so an abort wins even if data is ready.
    if (entries[0].revents)
        throw user_abort();
    return entries[1].revents;
}

// This default writes everything without looking for input; netStream overrides it to stop early.
size_t netStreamBase::writeUntilReadable(const void *buffer, size_t length)
{
    write(buffer, length);
    return length;
}

void netStreamBase::shutdown(int how)
{
    if (isOpen())
        ::shutdown(record().descriptor.fd(), how);
}

void netStreamBase::setNoDelay(bool on)
{
    const int value = on;
    if (isOpen() && setsockopt(record().descriptor.fd(), IPPROTO_TCP, TCP_NODELAY, &value, sizeof value) != 0)
        throw SystemError(errno);
}

void netStreamBase::checkError()
{
    if (isOpen())
        checkDescriptorError(record().descriptor.fd());
}

void netStream::connect(const std::string &host, const std::string &port, connectMode mode)
{
    if (mode & Secure)
        throw not_implemented();
    try {
        const std::vector<resolvedAddress> addresses = resolveAddresses(host, port, record_.timeout, family_);
        for (const resolvedAddress &address : addresses) {
            try {
                return connectTo(address);
            } catch (const network_error &) {
                // Errors of earlier addresses are dropped. Only that of the last one reaches the
                // outer handler, which closes the socket and adds the prefix.
                if (&address == &addresses.back())
                    throw;
            }
        }
    } catch (const network_error &cause) {
        close();
        throw ConnectError(cause);
    }
}

void netStream::connectTo(const resolvedAddress &address)
{
    close();
    checkAbort();
    record_.descriptor =
        clFD(socket(address.family, address.type | SOCK_NONBLOCK | SOCK_CLOEXEC, address.protocol));
    if (!record_.descriptor.isOpen())
        throw SystemError(errno);
    // These hooks run before connect, while options that must precede the connection can still be
    // set.
    runHooks(socketStage::Created);
    if (::connect(record_.descriptor.fd(), reinterpret_cast<const sockaddr *>(&address.address),
                  address.length) != 0) {
        if (!WouldBlock())
            throw SystemError(errno);
        // The socket becomes writable when the attempt ends, whether it succeeded or not. Only
        // SO_ERROR tells which.
        waitWrite();
        int error = 0;
        socklen_t size = sizeof error;
        // If getsockopt itself fails, error is still 0 and errno has the reason.
        if (getsockopt(record_.descriptor.fd(), SOL_SOCKET, SO_ERROR, &error, &size) != 0 || error != 0)
            throw SystemError(error ? error : errno);
    }
    runHooks(socketStage::Connected);
}

void netStream::runHooks(socketStage stage)
{
    for (const socketHook &hook : hooks_)
        hook(record_.descriptor.fd(), stage);
}

void netStream::close()
{
    shutdown(SHUT_RDWR);
    record_.descriptor.close();
}

size_t netStream::readSome(void *buffer, size_t length)
{
    for (;;) {
        waitRead();
        // A count of 0 means that the peer has ended its side, and is returned as such.
        if (const ssize_t count = recv(record_.descriptor.fd(), buffer, length, 0); count >= 0) {
            if (record_.throttle)
                record_.throttle->OnReceived(static_cast<size_t>(count));
            return static_cast<size_t>(count);
        }
        // Readiness reported by poll is no guarantee, so a recv that would block goes back to
        // waiting.
        if (!WouldBlock())
            throw SystemError(errno);
    }
}

size_t netStream::readNow(void *buffer, size_t length)
{
    return canReadNow() ? readSome(buffer, length) : 0;
}

void netStream::waitRead()
{
    WaitSocket(record_, POLLIN);
}

bool netStream::canReadNow()
{
    return isReadable(record_.descriptor.fd());
}

void netStream::write(const void *buffer, size_t length)
{
    // writeSome may accept only a part, or return 0 if the socket would block, so progress is
    // counted here.
    for (size_t done = 0; done < length;) {
        waitWrite();
        done += writeSome(static_cast<const char *>(buffer) + done, length - done);
    }
}

size_t netStream::writeSome(const void *buffer, size_t length)
{
    const ssize_t count = send(record_.descriptor.fd(), buffer, std::min(length, MaxWriteSize), MSG_NOSIGNAL);
    if (count < 0 && !WouldBlock())
        throw SystemError(errno);
    if (count > 0 && record_.throttle)
        record_.throttle->OnSent(static_cast<size_t>(count));
    return count < 0 ? 0 : static_cast<size_t>(count);
}

size_t netStream::writeUntilReadable(const void *buffer, size_t length)
{
    size_t done = 0;
    // Waiting for both events lets an early answer stop a long upload. Input is tested before each
    // send, so the result can be 0.
    while (done < length && !(WaitSocket(record_, POLLIN | POLLOUT) & POLLIN))
        done += writeSome(static_cast<const char *>(buffer) + done, length - done);
    return done;
}

void netStream::waitWrite()
{
    WaitSocket(record_, POLLOUT);
}

bool netStream::canWriteNow()
{
    return isWritable(record_.descriptor.fd());
}

void retryOnNetworkError(const std::function<void()> &action, const std::function<void()> &onFailure,
                         double limitSeconds)
{
    const stopwatch watch;
    // The pauses are 0.5, 0.75, 1.125 s and so on; the ninth is the first to reach the cap of 10
    // s.
    for (double delay = 0.5;; delay = std::min(delay * 1.5, 10.0)) {
        try {
            return action();
        } catch (const network_error &) {
            // Runs after the final failure too, since the limit is checked afterwards. The limit
            // never interrupts a running action.
            onFailure();
            if (watch.elapsed() > limitSeconds)
                throw;
        }
        abortableSleep(delay);
    }
}

void checkInternetAccess()
{
    if (!QXGlobalOptions::allowInternetAccess())
        throw denied("online access is switched off");
}

}   // namespace KL
