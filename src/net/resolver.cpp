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

struct Answer {
    int Status = EAI_FAIL;
    std::vector<resolvedAddress> Addresses;
};

Answer Ask(const std::string &host, const std::string &port, int family, int flags)
{
    addrinfo hints = {};
    hints.ai_flags = flags;
    hints.ai_family = family;
    hints.ai_socktype = SOCK_STREAM;
    hints.ai_protocol = IPPROTO_TCP;
    addrinfo *first = nullptr;
    Answer answer;
    answer.Status = getaddrinfo(host.c_str(), port.c_str(), &hints, &first);
    const std::unique_ptr<addrinfo, decltype(&freeaddrinfo)> list(first, freeaddrinfo);
    for (const addrinfo *entry = first; entry; entry = entry->ai_next) {
        answer.Addresses.push_back(
            {entry->ai_family, entry->ai_socktype, entry->ai_protocol, {}, entry->ai_addrlen});
        std::memcpy(&answer.Addresses.back().address, entry->ai_addr, entry->ai_addrlen);
    }
    return answer;
}

// getaddrinfo() can't be interrupted. It therefore runs in a separate thread, which is abandoned after an
// abort.
Answer AskAbortably(const std::string &host, const std::string &port, int family, double timeout)
{
    struct Question {
        waitable Answered;
        std::mutex Mutex;
        Answer Result;
    };
    const auto question = std::make_shared<Question>();
    const auto ask = [=] {
        const std::lock_guard lock(question->Mutex);
        question->Result = Ask(host, port, family, 0);
        question->Answered.set();
    };
    if (!RunInDetachedThread(ask))
        throw network_error();
    if (!waitFor(question->Answered, timeout))
        throw network_error_timeout();
    const std::lock_guard lock(question->Mutex);
    return std::move(question->Result);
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
        Answer answer = isIPAddress(name) ? Ask(name, port, family, AI_NUMERICHOST)
                                          : AskAbortably(name, port, family, left);
        if (!answer.Addresses.empty())
            return std::move(answer.Addresses);
        if (answer.Status != EAI_AGAIN)
            throw network_error();
        if (timeout >= 0 && watch.elapsed() > timeout)
            throw network_error_timeout();
        abortableSleep(timeout >= 0 && timeout <= 1 ? 0.001 : 0.5);
    }
}

}   // namespace KL
