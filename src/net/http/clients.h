#pragma once

#include "core/memory.h"
#include "core/text/string_list.h"
#include "net/proxy_settings.h"
#include "net/throttle.h"

#include <functional>

// Complete HTTP requests in one call, for online services. The classes follow redirects except those of a
// POST, use the user's proxy, and send nothing if the user forbids online access. Every failure returns
// false. A call is aborted when its abort descriptor becomes readable (XEvent::Descriptor), or without one
// (-1) when the thread is aborted (KL::thread, KL::abortScope). Each object can run one call at a time.

inline constexpr const wchar_t *DefaultUserAgent = L"Vellumsong";

class XHttpBase
{
public:
    static constexpr int64_t NoLimit = -1;

    XStr userAgent;          // not sent if empty
    int32_t timeoutMs = 0;   // for each wait; 0 means 60 s
    XNetThrottle *throttle = nullptr;
    int64_t byteLimit = NoLimit;   // a longer body is truncated without an error, and truncated is set
    XProxySettings proxy = XProxySettings::Load();

    // The results of the last call.
    unsigned statusCode = 0;   // also set after an error status; 0 without a response
    XStr statusLine;
    XStrList headers;
    bool truncated = false;
    XStr failure;   // why the call returned false

    // Returns the value of the first header with this name from firstIndex on, including leading blanks. The
    // name "HTTP/?.?" returns the status code and the reason phrase.
    XStr GetHeader(std::string_view name, size_t firstIndex = 0) const;
    XStr GetHeaderTrimmed(std::string_view name, size_t firstIndex = 0) const;

protected:
    // Prepares a request, calls open to send it, and stores the response.
    bool Exchange(std::string_view extraHeaders, int abortDescriptor, XMem &body,
                  const std::function<void(KL::httpRequest &)> &open);
};

// Downloads a URL into memory. Every status except 200 to 299 is a failure.
class XHttpDownloader : public XHttpBase
{
public:
    XStrList extraHeaders;   // complete lines without line ends
    int abortDescriptor = -1;

    XHttpDownloader();   // user agent "Vellumsong", timeout 20 s

    [[nodiscard]] bool Get(std::string_view url, XMem &body);   // http if the URL has no scheme
};

// Sends GET and POST requests to one host. An error status is not a failure; see statusCode.
class XHttpClient : public XHttpBase
{
public:
    bool useHttps = false;
    std::string host;
    int32_t port = 0;   // 0 for the default port of the scheme
    XMem response;

    // Extra headers are lines separated by CR LF.
    [[nodiscard]] bool Get(std::string_view path, std::string_view extraHeaders = {},
                           int abortDescriptor = -1);
    // CR LF is appended to the body unless it is empty.
    [[nodiscard]] bool Post(std::string_view body, std::string_view path, std::string_view extraHeaders = {},
                            int abortDescriptor = -1);
};

// Sends GET requests to one host. Every status except 200 to 299 is a failure.
class XHttpConnection : public XHttpBase
{
public:
    static constexpr uint32_t Secure = 0x800000;   // flag for https

    int abortDescriptor = -1;
    XStr host;
    uint16_t port = 0;   // 0 for the default port of the scheme
    XMem response;

    [[nodiscard]] bool Request(std::wstring_view path, std::wstring_view extraHeaders, int32_t timeLimitMs,
                               uint32_t flags);
};
