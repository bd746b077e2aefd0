#pragma once

#include "net/http/body.h"
#include "net/http/connection.h"
#include "net/http/cookies.h"
#include "net/url.h"

namespace KL
{

// An HTTP/1.1 client. After open, the object is read as the body of the response. Use clients.h for complete
// requests in one call.
class httpRequest final : public streamIn
{
public:
    VELLUMSONG_EXCEPTION(error, std::runtime_error, "HTTP error");
    VELLUMSONG_EXCEPTION(invalid_reply, error, "invalid server response");
    VELLUMSONG_EXCEPTION(bad_url, error, "invalid URL");
    VELLUMSONG_EXCEPTION(bad_request, error, "bad request");
    VELLUMSONG_EXCEPTION(auth_error, error, "authentication failure");
    VELLUMSONG_EXCEPTION(method_not_allowed, error, "method not allowed");

    static constexpr uint64_t NoOffset = ~uint64_t{0};

    bool acceptAnyStatus = false;   // error statuses don't throw
    bool keepAlive = false;         // allow the next open to reuse the connection
    bool requireTLS = false;        // refuse redirects to http
    unsigned maxRedirects = 10;
    // Sent as If-Range with a range; the server then sends the whole file if it has changed.
    std::string rangeCondition;
    httpCookieStore cookies;
    netStreamSecure connection;   // default timeout: 60 s

    httpRequest() { connection.setTimeout(60); }

    void addHeaderLine(std::string_view line);   // throws invalid_argument if it contains CR or LF
    void addHeaders(std::string_view lines);     // separated by CR LF
    // The exceptions are comma-separated domains that are accessed without the proxy; "*" means all.
    void setProxyURL(std::string url, std::string exceptions = {});
    void setPostData(std::string_view bytes, std::string contentType);

    // Sends the request and reads the header of the response. Follows redirects of GET and HEAD requests, and
    // authenticates with the credentials in the URL. Throws file_not_found for 404, denied for 403 or if the
    // user forbids online access, another error for other statuses, and the errors of the connection.
    void open(std::string_view url, const std::string &method = "GET", uint64_t rangeStart = NoOffset,
              uint64_t rangeEnd = NoOffset);
    void reset();   // closes the connection

    const responseHead &response() const { return response_; }
    const std::string &finalURL() const { return finalURL_; }   // after all redirects
    bool header(std::string_view name, std::string &value) const;
    std::string headerValue(std::string_view name) const { return response_.headers.find(name).value_or(""); }
    bool headerEquals(std::string_view name, std::string_view text) const;
    std::optional<uint64_t> contentLength() const { return contentLengthOf(response_.headers); }
    bool isSeekable() const;

    size_t read(void *buffer, size_t length) override { return readFully(*this, buffer, length); }
    size_t readSome(void *buffer, size_t length) override;

private:
    struct exchange;
    struct endpoint {
        std::string host;
        std::string port;
        bool secure = false;
        std::string tunnelProxy;
        bool operator==(const endpoint &) const = default;
    };

    void aimAt(exchange &state, std::string_view url);
    void roundTrip(const exchange &state);
    bool canReuse();
    std::string buildHead(const exchange &state) const;
    std::string buildBody(const std::string &method) const;
    bool acceptChallenge(exchange &state);
    void followRedirect(exchange &state);
    [[noreturn]] void throwForStatus();

    std::string proxyURL_;
    std::string proxyExceptions_;
    headerList extraHeaders_;
    std::string postData_;
    std::string postContentType_;

    endpoint connectedTo_;
    bool reusable_ = false;
    std::string finalURL_;
    responseHead response_;
    bodyReader body_;
};

}   // namespace KL
