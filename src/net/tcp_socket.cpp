/*
 * Speaks simple HTTP over a plain TCP stream and turns exceptions into false. Connect() must come
 * first, as it also stores the host, the proxy and the receive timeout that the later calls use.
 * Exchange() then sends one request and collects the raw response, head and body together, in one
 * string. The getters search that string, so their results depend on the last ReceiveResponse().
 */
#include "net/tcp_socket.h"

#include "net/abort_link.h"
#include "net/http/authorization.h"
#include "net/protocol_text.h"

#include <algorithm>

constexpr double SendTimeout = 45;
constexpr std::string_view EndOfHead = "\r\n\r\n";

bool XTCPSocket::Connect(const XStr &host, uint32_t port, const XStr &userAgent, const XProxySettings &proxy,
                         uint32_t receiveTimeoutMs)
try {
    stream_.close();
    host_ = host;
    port_ = port;
    userAgent_ = userAgent;
    proxy_ = proxy;
    receiveTimeoutMs_ = receiveTimeoutMs;
    KL::checkInternetAccess();
    stream_.setTimeout(SendTimeout);
    stream_.connect((proxy.use ? proxy.host : host).ToUTF8(), std::to_string(proxy.use ? proxy.port : port));
    return true;
} catch (const std::exception &) {
    return false;
}

bool XTCPSocket::Exchange(std::string_view method, const Request &request, std::string_view body,
                          bool forceLength)
{
    if (!SendRequest(method, request, body, forceLength))
        return false;
    if (request.ShutDownSending)
        stream_.shutdown(SHUT_WR);
    return ReceiveResponse(request.Mode, request.ByteLimit, request.Abort);
}

bool XTCPSocket::SendRequest(std::string_view method, const Request &request, std::string_view body,
                             bool forceLength)
try {
    const std::string host = host_.ToAnsi();
    const std::string port = ':' + std::to_string(port_);
    // A line break in either text would end its header line early and start another one.
    if (KL::hasControlBytes(host + userAgent_.ToAnsi()))
        return false;
    std::string text = std::string(method) + ' ';
    if (proxy_.use)
        text += "http://" + host + (port_ == 80 ? "" : port);
    text += KL::escapeURL(request.Path);
    if (!request.Version.empty())
        text.append(" ").append(request.Version);
    if (!userAgent_.IsEmpty())
        text += "\r\nUser-Agent: " + userAgent_.ToAnsi();
    text += "\r\nHost: " + host + (port_ != 80 || proxy_.use ? port : "");
    if (proxy_.use && !proxy_.user.IsEmpty())
        text += "\r\nProxy-Authorization: " +
                KL::basicAuthorization((proxy_.user + L":" + proxy_.password).ToAnsi());
    if (!request.ExtraHeaders.empty())
        text.append("\r\n").append(request.ExtraHeaders);
    const bool hasBody = forceLength || !body.empty();
    // The 2 counts the CR LF after the body: "abc" is announced as 5 bytes. An empty Post() still
    // sends 2.
    if (hasBody)
        text += "\r\nContent-Length: " + std::to_string(body.size() + 2);
    text += EndOfHead;
    if (hasBody)
        text.append(body).append("\r\n");
    // Set again for each request because ReceiveResponse() leaves its own timeout on the stream.
    stream_.setTimeout(SendTimeout);
    stream_.write(text.data(), text.size());
    return true;
} catch (const std::exception &) {
    return false;
}

bool XTCPSocket::ReceiveResponse(ReceiveMode mode, size_t byteLimit, const XEvent *abort)
try {
    response_.clear();
    const KL::abortLink link(abort ? abort->Descriptor() : -1);
    // A negative timeout waits forever, so 0 becomes -1, while 2500 ms become 2.5 seconds.
    stream_.setTimeout(receiveTimeoutMs_ ? receiveTimeoutMs_ / 1000.0 : -1);
    char bytes[1024];
    while (const size_t count = stream_.readSome(bytes, sizeof bytes)) {
        // The empty line may be split between two reads, so the search starts 4 bytes before the
        // new data. If 1000 bytes end with CR LF CR and the LF comes next, the search from 996
        // finds the match at 997.
        const size_t searched = response_.size() - std::min(response_.size(), EndOfHead.size());
        response_.append(bytes, count);
        // The limit only ends the reading and cuts nothing off, so the response can exceed it by
        // up to 1023 bytes.
        if ((byteLimit != 0 && response_.size() >= byteLimit) ||
            (mode == ReceiveMode::HeadOnly && response_.find(EndOfHead, searched) != response_.npos))
            break;
    }
    return true;
} catch (const std::exception &) {
    return !response_.empty() && (mode == ReceiveMode::KeepPartial || mode == ReceiveMode::ErrorEnds);
}

// The pattern may match anywhere in the head, not just at the start of a line. "HTTP/1.? " finds
// "200 OK" in "HTTP/1.0 200 OK". Blanks after the match are kept.
XStr XTCPSocket::GetResponseHeader(std::string_view pattern, bool noCase, size_t index) const
{
    const std::string_view head = std::string_view(response_).substr(0, response_.find(EndOfHead));
    const auto matches = [noCase](char wanted, char found) {
        return wanted == '?' || wanted == found || (noCase && KL::equalsNoCase({&wanted, 1}, {&found, 1}));
    };
    for (size_t at = 0; at < head.size() && !pattern.empty(); ++at) {
        // The index is decremented only on a match, so 1 selects the second one.
        if (std::ranges::equal(pattern, head.substr(at, pattern.size()), matches) && index-- == 0) {
            const std::string_view rest = head.substr(at + pattern.size());
            return XStr::FromAnsi(rest.substr(0, rest.find("\r\n")));
        }
    }
    return {};
}

// The view points into response_ and becomes invalid with the next ReceiveResponse(). It is empty
// if the head is incomplete.
std::string_view XTCPSocket::GetResponseBody() const
{
    const size_t end = response_.find(EndOfHead);
    return end == response_.npos ? std::string_view()
                                 : std::string_view(response_).substr(end + EndOfHead.size());
}
