#include "net/resolver.h"

#include "core/threads/threads.h"
#include "core/threads/waits.h"
#include "net/url.h"

#include <cstring>

#include <netdb.h>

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
    hints.ai_socktype = SOCK_STREAM;
    hints.ai_protocol = IPPROTO_TCP;
    addrinfo *first = nullptr;
    LookupResult result;
    result.Status = getaddrinfo(host.c_str(), port.c_str(), &hints, &first);
    const std::unique_ptr<addrinfo, decltype(&freeaddrinfo)> list(first, freeaddrinfo);
    for (const addrinfo *entry = first; entry; entry = entry->ai_next) {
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
    const std::lock_guard lock(request->Mutex);
    return std::move(request->Result);
}

}   // namespace

std::vector<resolvedAddress> resolveAddresses(const std::string &host, const std::string &port,
                                              double timeout, int family)
{
    const std::string name(withoutBrackets(host));
    const stopwatch watch;
    for (;;) {
        checkAbort();
        const double left = timeout < 0 ? -1 : std::max(timeout - watch.elapsed(), 0.0);
        LookupResult result = isIPAddress(name) ? LookUpAddresses(name, port, family, AI_NUMERICHOST)
                                                : LookUpInThread(name, port, family, left);
        if (!result.Addresses.empty())
            return std::move(result.Addresses);
        if (result.Status != EAI_AGAIN)
            throw network_error("the server '" + name + "' is unknown");
        if (timeout >= 0 && watch.elapsed() > timeout)
            throw network_error_timeout();
        abortableSleep(timeout >= 0 && timeout <= 1 ? 0.001 : 0.5);
    }
}

}   // namespace KL
