#pragma once

#include "net/exceptions.h"
#include "net/net_stream.h"
#include "net/url.h"

#include <memory>
#include <span>

namespace KL
{

// The error of a connection to a proxy, with the proxy's name.
network_error_connect proxyError(const urlParts &proxy, const network_error &cause);

// The connection of an HTTP request: with or without TLS, direct or through the tunnel of a proxy (RFC 9110
// 9.3.6). Small reads are buffered.
class netStreamSecure final : public netStreamBase
{
public:
    std::string tunnelProxy;   // URL of the proxy; empty for a direct connection

    void connect(const std::string &host, const std::string &port, connectMode mode) override;
    void startTLS(const std::string &host);
    void close() override;
    bool isOpen() override { return inner_ != nullptr; }
    socketRecord &record() override { return inner().record(); }
    void setTimeout(double seconds) override;   // 0 for no timeout
    void setThrottle(XNetThrottle *throttle) override;
    void addSocketHook(socketHook hook) override { hooks_.push_back(std::move(hook)); }

    size_t readSome(void *buffer, size_t length) override;
    bool canReadNow() override { return !unread_.empty() || (inner_ && inner_->canReadNow()); }
    void write(const void *buffer, size_t length) override { inner().write(buffer, length); }
    bool canWriteNow() override { return inner_ && inner_->canWriteNow(); }

private:
    netStreamBase &inner();
    void connectDirectly(const std::string &host, const std::string &port, bool secure);
    void connectThroughProxy(const std::string &host, const std::string &port);

    std::unique_ptr<netStreamBase> inner_;
    double timeout_ = 0;
    XNetThrottle *throttle_ = nullptr;
    std::vector<socketHook> hooks_;
    char buffer_[4096];
    std::span<const char> unread_;
};

}   // namespace KL
