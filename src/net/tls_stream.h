#pragma once

#include "net/net_stream.h"

#include <memory>

class TlsSession;

namespace KL
{

// TLS 1.2 or later over another stream. The handshake throws exception_network_authentication unless the
// server has a trusted certificate for the host.
class tlsStream final : public netStreamBase
{
public:
    explicit tlsStream(std::unique_ptr<netStreamBase> transport);
    ~tlsStream() override;

    void connect(const std::string &host, const std::string &port, connectMode mode = Secure) override;
    void handshake(const std::string &host);   // if the transport is already connected
    void close() override;
    socketRecord &record() override { return transport_->record(); }
    void addSocketHook(socketHook hook) override { transport_->addSocketHook(std::move(hook)); }

    size_t readSome(void *buffer, size_t length) override;
    bool canReadNow() override;
    void write(const void *buffer, size_t length) override;

private:
    TlsSession &session();
    void sendRecords();
    bool receiveRecords();   // false at the end of the transport

    std::unique_ptr<netStreamBase> transport_;
    std::unique_ptr<TlsSession> session_;
};

}   // namespace KL
