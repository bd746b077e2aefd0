#include "net/http/connection.h"

#include "net/http/authorization.h"
#include "net/http/request.h"
#include "net/tls_stream.h"

#include <cstring>

namespace KL
{

constexpr size_t MaxTunnelReplyLines = 33;

network_error_connect proxyError(const urlParts &proxy, const network_error &cause)
{
    return network_error_connect("proxy '" + proxy.host + ':' + proxy.port + "': " + cause.what());
}

netStreamBase &netStreamSecure::inner()
{
    if (!inner_)
        throw std::runtime_error("Socket not open");
    return *inner_;
}

void netStreamSecure::connect(const std::string &host, const std::string &port, connectMode mode)
{
    try {
        if (tunnelProxy.empty())
            return connectDirectly(host, port, mode & Secure);
        connectThroughProxy(host, port);
        if (mode & Secure)
            startTLS(host);
    } catch (...) {
        close();
        throw;
    }
}

void netStreamSecure::connectDirectly(const std::string &host, const std::string &port, bool secure)
{
    close();
    inner_ = std::make_unique<netStream>();
    setTimeout(timeout_);
    setThrottle(throttle_);
    for (const socketHook &hook : hooks_)
        inner_->addSocketHook(hook);
    inner_->connect(host, port, Plain);
    if (secure)
        startTLS(host);
}

void netStreamSecure::connectThroughProxy(const std::string &host, const std::string &port)
{
    const urlParts proxy = parseProxyURL(tunnelProxy);
    const std::string key = challengeCacheKey(proxy);
    const std::string target = host + ':' + port;
    challengeList challenges = httpChallengeCache::lookup(key);
    for (bool retried = false;; retried = true) {
        try {
            connectDirectly(proxy.host, proxy.port, proxy.scheme == "https");
        } catch (const network_error &error) {
            throw proxyError(proxy, error);
        }
        std::string head = "CONNECT " + target + " HTTP/1.1\r\nHost: " + target + "\r\n";
        if (!challenges.empty() && !proxy.user.empty())
            head += "Proxy-Authorization: " +
                    httpAuthorization("CONNECT", challenges, credentialsText(proxy), target) + "\r\n";
        head += "\r\n";
        write(head.data(), head.size());

        // Reads without buffering, because the data after the reply belongs to the tunnelled connection.
        const responseHead reply = readResponseHead(*inner_, MaxTunnelReplyLines);
        if (reply.statusCode == 200)
            return;
        if (reply.statusCode != 407 || proxy.user.empty() || retried)
            throw httpRequest::error(reply.statusText());
        challenges = reply.headers.values("Proxy-Authenticate");
        if (challenges.empty())
            throw httpRequest::invalid_reply();
        httpChallengeCache::store(key, challenges);
    }
}

void netStreamSecure::startTLS(const std::string &host)
{
    if (!inner_)
        throw std::runtime_error("Not connected");
    auto secure = std::make_unique<tlsStream>(std::move(inner_));
    secure->handshake(host);
    inner_ = std::move(secure);
}

void netStreamSecure::close()
{
    inner_.reset();
    unread_ = {};
}

void netStreamSecure::setTimeout(double seconds)
{
    timeout_ = seconds;
    if (inner_)
        inner_->setTimeout(seconds > 0 ? seconds : -1);
}

void netStreamSecure::setThrottle(XNetThrottle *throttle)
{
    throttle_ = throttle;
    if (inner_)
        inner_->setThrottle(throttle);
}

size_t netStreamSecure::readSome(void *buffer, size_t length)
{
    if (unread_.empty()) {
        if (length >= sizeof buffer_)
            return inner().readSome(buffer, length);
        unread_ = {buffer_, inner().readSome(buffer_, sizeof buffer_)};
    }
    const size_t count = std::min(length, unread_.size());
    std::memcpy(buffer, unread_.data(), count);
    unread_ = unread_.subspan(count);
    return count;
}

}   // namespace KL
