#pragma once

#include "core/text/text.h"
#include "net/net_stream.h"
#include "net/proxy_settings.h"

#include <sys/socket.h>

class XEvent;

// Plain exchanges over IPv4 in which the caller says every word, for services that speak HTTP/1.0 or less: no
// TLS, no redirects, no chunks. Failures are false. Texts travel as Windows-1252.
class XTCPSocket
{
public:
    enum class ReceiveMode {
        KeepPartial,   // to the end; an error after some data is no failure
        ErrorEnds,     // the same
        Complete,      // to the end; any error fails
        HeadOnly,      // up to the empty line
    };
    struct Request {
        std::string_view Path;
        std::string_view ExtraHeaders = {};   // parted by CR LF
        std::string_view Version = {};        // "HTTP/1.0"
        ReceiveMode Mode = ReceiveMode::Complete;
        size_t ByteLimit = 0;   // of the whole response; 0: none
        bool ShutDownSending = false;
        const XEvent *Abort = nullptr;
    };

    // A receive time-out of 0 waits without limit.
    [[nodiscard]] bool Connect(const XStr &host, uint32_t port, const XStr &userAgent,
                               const XProxySettings &proxy, uint32_t receiveTimeoutMs);
    [[nodiscard]] bool Get(const Request &request) { return Exchange("GET", request, {}, false); }
    [[nodiscard]] bool Post(std::string_view body, const Request &request)   // CR LF follows the body
    {
        return Exchange("POST", request, body, true);
    }
    [[nodiscard]] bool SendRequest(std::string_view method, const Request &request, std::string_view body,
                                   bool forceLength);
    [[nodiscard]] bool ReceiveResponse(ReceiveMode mode, size_t byteLimit, const XEvent *abort);

    // The rest of the line behind the index-th match in the head. In the pattern, "?" stands for any byte.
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
