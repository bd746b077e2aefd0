#include "platform/single_process.h"

#include <algorithm>
#include <cerrno>
#include <chrono>
#include <cstddef>
#include <thread>

#include <sys/socket.h>
#include <sys/un.h>
#include <unistd.h>

namespace
{

// Long enough for a process that was started at the same time, and still loads its libraries.
constexpr std::chrono::seconds AnswerLimit(10);
constexpr size_t MaxMessageSize = 64 * 1024;

// The first byte of the path is zero: such a name is no file, and disappears with its process even if that is
// killed.
struct Address : sockaddr_un {
    explicit Address(const std::string &name) : sockaddr_un{.sun_family = AF_UNIX, .sun_path = {}}
    {
        Size = static_cast<socklen_t>(offsetof(sockaddr_un, sun_path) + 1 +
                                      name.copy(sun_path + 1, sizeof sun_path - 1));
    }
    const sockaddr *Get() const { return reinterpret_cast<const sockaddr *>(this); }

    socklen_t Size;
};

void LimitWaits(const clFD &socket, std::chrono::seconds limit)
{
    const timeval value{limit.count(), 0};
    for (const int option : {SO_RCVTIMEO, SO_SNDTIMEO})
        setsockopt(socket.fd(), SOL_SOCKET, option, &value, sizeof value);
}

// Such names have no permissions.
bool IsOfThisUser(const clFD &connection)
{
    ucred peer;
    socklen_t size = sizeof peer;
    return getsockopt(connection.fd(), SOL_SOCKET, SO_PEERCRED, &peer, &size) == 0 && peer.uid == geteuid();
}

bool Deliver(const Address &address, const std::string &message)
{
    const clFD connection(socket(AF_UNIX, SOCK_SEQPACKET | SOCK_CLOEXEC, 0));
    LimitWaits(connection, AnswerLimit);
    char answer;
    return connect(connection.fd(), address.Get(), address.Size) == 0 && IsOfThisUser(connection) &&
           send(connection.fd(), message.data(), message.size(), MSG_NOSIGNAL) >= 0 &&
           recv(connection.fd(), &answer, 1, 0) == 1;
}

}   // namespace

std::optional<clFD> BecomeSingleProcess(const std::string &name, const std::vector<std::string> &texts)
{
    const Address address(name);
    std::string message;
    for (const std::string &text : texts)
        message += text + '\0';
    const auto end = std::chrono::steady_clock::now() + AnswerLimit;
    do {
        clFD own(socket(AF_UNIX, SOCK_SEQPACKET | SOCK_CLOEXEC | SOCK_NONBLOCK, 0));
        if (bind(own.fd(), address.Get(), address.Size) == 0 && listen(own.fd(), SOMAXCONN) == 0)
            return own;
        if (errno != EADDRINUSE)
            break;
        if (Deliver(address, message))
            return std::nullopt;
        // The other process doesn't listen yet, or no longer.
        std::this_thread::sleep_for(std::chrono::milliseconds(10));
    } while (std::chrono::steady_clock::now() < end);
    return clFD();
}

std::vector<std::string> TakeTextsOfStart(const clFD &socket)
{
    const clFD connection(accept4(socket.fd(), nullptr, nullptr, SOCK_CLOEXEC));
    if (!connection.isOpen() || !IsOfThisUser(connection))
        return {};
    LimitWaits(connection, std::chrono::seconds(1));   // the message follows at once
    std::string message(MaxMessageSize, '\0');
    const ssize_t size = recv(connection.fd(), message.data(), message.size(), 0);
    // A start that has given up has opened its own windows.
    if (size <= 0 || send(connection.fd(), "", 1, MSG_NOSIGNAL) != 1)
        return {};
    message.resize(static_cast<size_t>(size));
    std::vector<std::string> texts;
    for (size_t at = 0; at < message.size(); at += texts.back().size() + 1)
        texts.emplace_back(message.c_str() + at);
    return texts;
}
