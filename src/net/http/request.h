#pragma once

#include "net/http/body.h"
#include "net/http/connection.h"
#include "net/http/cookies.h"
#include "net/url.h"

namespace KL
{

// The HTTP/1.1 client. It performs one request at a time, and is then read as the body of the response. For a
// whole request in one call, see clients.h.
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
    bool keepAlive = false;         // the next open may use the same connection
    bool requireTLS = false;        // a redirect to plain http is refused
    unsigned maxRedirects = 10;
    std::string rangeCondition;   // goes with ranges as If-Range: another resource is sent whole
    httpCookieStore cookies;
    netStreamSecure connection;   // waits 60 s, unless told otherwise

    httpRequest() { connection.setTimeout(60); }

    void addHeaderLine(std::string_view line);   // throws invalid_argument when it holds CR or LF
    void addHeaders(std::string_view lines);     // parted by CR LF
    // The exceptions are domains, parted by commas, that are reached directly; "*" stands for all.
    void setProxyURL(std::string url, std::string exceptions = {});
    void setPostData(std::string_view bytes, std::string contentType);

    // Sends the request and reads the head of the response; follows redirects and answers challenges with the
    // credentials in the URL. Throws file_not_found for 404, denied for 403 and while online access is
    // forbidden, an error for other statuses, and what the connection throws.
    void open(std::string_view url, const std::string &method = "GET", uint64_t rangeStart = NoOffset,
              uint64_t rangeEnd = NoOffset);
    void reset();   // closes the connection

    const responseHead &response() const { return response_; }
    const std::string &finalURL() const { return finalURL_; }   // behind the redirects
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
