#pragma once

#include "core/text/text.h"
#include "net/net_stream.h"
#include "net/proxy_settings.h"

#include <sys/socket.h>

class XEvent;

// Simple IPv4 connections for services that support only HTTP/1.0 or less: without TLS, redirects and chunked
// bodies. Failures return false. Texts are sent as Windows-1252.
class XTCPSocket
{
public:
    enum class ReceiveMode {
        KeepPartial,   // reads to the end; an error after some data is ignored
        ErrorEnds,     // as KeepPartial
        Complete,      // reads to the end; every error is a failure
        HeadOnly,      // reads up to the empty line
    };
    struct Request {
        std::string_view Path;
        std::string_view ExtraHeaders = {};   // separated by CR LF
        std::string_view Version = {};        // "HTTP/1.0"
        ReceiveMode Mode = ReceiveMode::Complete;
        size_t ByteLimit = 0;   // for the whole response; 0 for no limit
        bool ShutDownSending = false;
        const XEvent *Abort = nullptr;
    };

    void SetThrottle(XNetThrottle *throttle) { stream_.setThrottle(throttle); }
    // A receive timeout of 0 waits forever.
    [[nodiscard]] bool Connect(const XStr &host, uint32_t port, const XStr &userAgent,
                               const XProxySettings &proxy, uint32_t receiveTimeoutMs);
    [[nodiscard]] bool Get(const Request &request) { return Exchange("GET", request, {}, false); }
    [[nodiscard]] bool Post(std::string_view body, const Request &request)   // CR LF is appended to the body
    {
        return Exchange("POST", request, body, true);
    }
    [[nodiscard]] bool SendRequest(std::string_view method, const Request &request, std::string_view body,
                                   bool forceLength);
    [[nodiscard]] bool ReceiveResponse(ReceiveMode mode, size_t byteLimit, const XEvent *abort);

    // Returns the text after the match with this index in the response header, up to the end of the line. "?"
    // in the pattern matches any byte.
    XStr GetResponseHeader(std::string_view pattern, bool noCase, size_t index = 0) const;
    std::string_view GetResponseBody() const;

private:
    bool Exchange(std::string_view method, const Request &request, std::string_view body, bool forceLength);

    KL::netStream stream_{AF_INET};
    XStr host_;
    uint32_t port_ = 0;
    XStr userAgent_;
    XProxySettings proxy_;
    uint32_t receiveTimeoutMs_ = 0;
    std::string response_;
};
