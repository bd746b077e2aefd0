#pragma once

#include "core/memory.h"
#include "core/text/string_list.h"
#include "net/proxy_settings.h"

#include <functional>

// Whole requests in one call, for the code that talks to online services. They follow redirects, go through
// the user's proxy, send nothing while online access is forbidden, and turn every failure into false. A call
// ends when its abort descriptor becomes readable (XEvent::Descriptor); without one (-1), when its thread is
// aborted (KL::thread, KL::abortScope). An object serves one call at a time.

inline constexpr const wchar_t *DefaultUserAgent = L"Vellumsong";

class XHttpBase
{
public:
    static constexpr int64_t NoLimit = -1;

    XStr userAgent;                // not sent when empty
    int32_t timeoutMs = 0;         // of each single wait; 0: 60 s
    int64_t byteLimit = NoLimit;   // a longer body is cut without error, and truncated is set
    XProxySettings proxy = XProxySettings::Load();

    // Of the last call.
    unsigned statusCode = 0;   // also when it failed with an error status; 0 without an answer
    XStr statusLine;
    XStrList headers;
    bool truncated = false;
    XStr failure;   // why it returned false

    // The text after the colon of the first such header from the index on, leading blanks included. The name
    // "HTTP/?.?" gives the status code with its reason phrase.
    XStr GetHeader(std::string_view name, size_t firstIndex = 0) const;
    XStr GetHeaderTrimmed(std::string_view name, size_t firstIndex = 0) const;

protected:
    // Prepares a request, lets open send it, and keeps the response.
    bool Exchange(std::string_view extraHeaders, int abortDescriptor, XMem &body,
                  const std::function<void(KL::httpRequest &)> &open);
};

// Fetches an address into memory. Any status outside 200 to 299 is a failure.
class XHttpDownloader : public XHttpBase
{
public:
    XStrList extraHeaders;   // whole lines without their ends
    int abortDescriptor = -1;

    XHttpDownloader();   // user agent "Vellumsong", 20 s

    [[nodiscard]] bool Get(std::string_view url, XMem &body);   // without a scheme: http
};

// GET and POST to one host. An error status is no failure: see statusCode.
class XHttpClient : public XHttpBase
{
public:
    bool useHttps = false;
    std::string host;
    int32_t port = 0;   // 0: that of the scheme
    XMem response;

    // Extra headers are lines parted by CR LF.
    [[nodiscard]] bool Get(std::string_view path, std::string_view extraHeaders = {},
                           int abortDescriptor = -1);
    // CR LF is appended to a body that is not empty.
    [[nodiscard]] bool Post(std::string_view body, std::string_view path, std::string_view extraHeaders = {},
                            int abortDescriptor = -1);
};

// GET to one host. Any status outside 200 to 299 is a failure.
class XHttpConnection : public XHttpBase
{
public:
    static constexpr uint32_t Secure = 0x800000;   // flag: https

    int abortDescriptor = -1;
    XStr host;
    uint16_t port = 0;   // 0: that of the scheme
    XMem response;

    [[nodiscard]] bool Request(std::wstring_view path, std::wstring_view extraHeaders, int32_t timeLimitMs,
                               uint32_t flags);
};
