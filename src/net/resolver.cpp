/*
 * Turns a host name into socket addresses with getaddrinfo() and repeats the lookup while the
 * failure is temporary. Numeric addresses are converted directly, while names are looked up in a
 * detached thread, so that the caller can stop waiting. Between attempts the loop checks for an
 * abort, the timeout and, after a few seconds, whether the machine has a network at all.
 */
#include "net/resolver.h"

#include "core/threads/threads.h"
#include "core/threads/waits.h"
#include "net/url.h"

#include <cstring>

#include <ifaddrs.h>
#include <net/if.h>
#include <netdb.h>
#include <netinet/in.h>

namespace KL
{

namespace
{

struct LookupResult {
    int Status = EAI_FAIL;
    std::vector<resolvedAddress> Addresses;
};

LookupResult LookUpAddresses(const std::string &host, const std::string &port, int family, int flags)
{
    addrinfo hints = {};
    hints.ai_flags = flags;
    hints.ai_family = family;
    // Without a socket type, getaddrinfo() may list each address several times, once for each
    // type.
    hints.ai_socktype = SOCK_STREAM;
    hints.ai_protocol = IPPROTO_TCP;
    addrinfo *first = nullptr;
    LookupResult result;
    result.Status = getaddrinfo(host.c_str(), port.c_str(), &hints, &first);
    const std::unique_ptr<addrinfo, decltype(&freeaddrinfo)> list(first, freeaddrinfo);
    for (const addrinfo *entry = first; entry; entry = entry->ai_next) {
        // The entries are copied because the list is freed on return.
        result.Addresses.push_back(
            {entry->ai_family, entry->ai_socktype, entry->ai_protocol, {}, entry->ai_addrlen});
        std::memcpy(&result.Addresses.back().address, entry->ai_addr, entry->ai_addrlen);
    }
    return result;
}

// getaddrinfo() can't be interrupted. It therefore runs in a separate thread, which is abandoned after an
// abort.
LookupResult LookUpInThread(const std::string &host, const std::string &port, int family, double timeout)
{
    struct Request {
        waitable Finished;
        std::mutex Mutex;
        LookupResult Result;
    };
    // Owned by both threads, and the lambda copies its other values too. An abandoned lookup can
    // thus finish after this function has returned.
    const auto request = std::make_shared<Request>();
    const auto lookUp = [=] {
        const std::lock_guard lock(request->Mutex);
        request->Result = LookUpAddresses(host, port, family, 0);
        request->Finished.set();
    };
    if (!RunInDetachedThread(lookUp))
        throw network_error();
    if (!waitFor(request->Finished, timeout))
        throw network_error_timeout();
    // Finished is set while the thread still holds the mutex, so this waits for the moment until
    // the thread lets go of it.
    const std::lock_guard lock(request->Mutex);
    return std::move(request->Result);
}

// Returns whether another machine could be reached. Bridges and links without a partner are not running.
bool HasNetwork()
{
    ifaddrs *first = nullptr;
    if (getifaddrs(&first) != 0)
        return true;   // unknown
    const std::unique_ptr<ifaddrs, decltype(&freeifaddrs)> list(first, freeifaddrs);
    for (const ifaddrs *entry = first; entry; entry = entry->ifa_next) {
        const bool isRunning = (entry->ifa_flags & IFF_UP) && (entry->ifa_flags & IFF_RUNNING) &&
                               !(entry->ifa_flags & IFF_LOOPBACK);
        // Interfaces without an address have a null pointer here.
        if (!isRunning || !entry->ifa_addr)
            continue;
        if (entry->ifa_addr->sa_family == AF_INET)
            return true;
        sockaddr_in6 address = {};
        if (entry->ifa_addr->sa_family != AF_INET6)
            continue;
        std::memcpy(&address, entry->ifa_addr, sizeof address);
        // IPv6 interfaces give themselves a link-local address such as fe80::1 without any router,
        // so it proves no connection.
        if (!IN6_IS_ADDR_LINKLOCAL(&address.sin6_addr))
            return true;
    }
    return false;
}

}   // namespace

std::vector<resolvedAddress> resolveAddresses(const std::string &host, const std::string &port,
                                              double timeout, int family)
{
    constexpr double maxConnectSeconds = 3;   // the machine may have been started or woken up just now
    // Brackets belong to the notation in URLs: "[::1]" has to be looked up as "::1".
    const std::string name(withoutBrackets(host));
    const stopwatch watch;
    for (;;) {
        checkAbort();
        // Clamped to 0 because a negative value means no timeout. After 5.2 of 5 seconds, -0.2
        // would wait without end.
        const double left = timeout < 0 ? -1 : std::max(timeout - watch.elapsed(), 0.0);
        // AI_NUMERICHOST rules out a query to a name server, so this call needs no thread.
        LookupResult result = isIPAddress(name) ? LookUpAddresses(name, port, family, AI_NUMERICHOST)
                                                : LookUpInThread(name, port, family, left);
        if (!result.Addresses.empty())
            return std::move(result.Addresses);
        if (result.Status != EAI_AGAIN)
            throw network_error("the server '" + name + "' is unknown");
        if (timeout >= 0 && watch.elapsed() > timeout)
            throw network_error_timeout();
        // During the first seconds a missing network is treated like any temporary failure, as it
        // may still come up.
        if (watch.elapsed() > maxConnectSeconds && !HasNetwork())
            throw network_error("there is no network connection");
        // A pause of half a second would use up too much of a timeout of at most one second.
        abortableSleep(timeout >= 0 && timeout <= 1 ? 0.001 : 0.5);
    }
}

}   // namespace KL
