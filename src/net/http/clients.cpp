#include "net/http/clients.h"

#include "net/abort_link.h"
#include "net/http/request.h"

static std::string AddressOf(bool secure, std::string host, int port, std::string_view path)
{
    return KL::buildURL({.scheme = secure ? "https" : "http",
                         .user = {},
                         .password = {},
                         .host = std::move(host),
                         .port = port > 0 ? std::to_string(port) : "",
                         .path = std::string(path.starts_with('/') ? "" : "/").append(path)});
}

bool XHttpBase::Exchange(std::string_view extraHeaders, int abortDescriptor, XMem &body,
                         const std::function<void(KL::httpRequest &)> &open)
{
    KL::httpRequest request;
    body.clear();
    truncated = false;
    failure.Clear();
    bool done = false;
    try {
        const KL::abortLink link(abortDescriptor);
        if (timeoutMs > 0)
            request.connection.setTimeout(timeoutMs / 1000.0);
        request.connection.setThrottle(throttle);
        proxy.ApplyTo(request);
        if (!userAgent.IsEmpty())
            request.addHeaderLine("user-agent: " + userAgent.ToUTF8());
        request.addHeaders(extraHeaders);
        open(request);
        body = KL::readAll(request, byteLimit < 0 ? SIZE_MAX : static_cast<size_t>(byteLimit));
        truncated = std::ssize(body) == byteLimit && request.skip(1) == 1;
        done = true;
    } catch (const std::exception &error) {
        failure = XStr::FromUTF8(error.what());
    }
    statusCode = request.response().statusCode;
    statusLine = XStr::FromUTF8(request.response().statusLine);
    headers.Clear();
    for (const std::string &line : request.response().headers.lines)
        headers.Add(XStr::FromUTF8(line));
    return done;
}

XStr XHttpBase::GetHeader(std::string_view name, size_t firstIndex) const
{
    XStr start = XStr::FromUTF8(name);
    start.Trim();
    if (start == L"HTTP/?.?") {
        const int64_t blank = statusLine.FindChar(L' ');
        return blank ? statusLine.Mid(blank + 1) : XStr();
    }
    start.EnsureEndsWith(L':');
    for (size_t i = firstIndex; i < headers.Count(); ++i)
        if (headers[i].StartsWith(start, true))
            return headers[i].Mid(start.Length() + 1);
    return {};
}

XStr XHttpBase::GetHeaderTrimmed(std::string_view name, size_t firstIndex) const
{
    XStr value = GetHeader(name, firstIndex);
    value.Trim();
    return value;
}

XHttpDownloader::XHttpDownloader()
{
    userAgent = DefaultUserAgent;
    timeoutMs = 20000;
}

bool XHttpDownloader::Get(std::string_view url, XMem &body)
{
    return Exchange(extraHeaders.Join(L"\r\n").ToUTF8(), abortDescriptor, body,
                    [url](KL::httpRequest &request) {
                        request.open(std::string(KL::hasScheme(url) ? "" : "http://").append(url));
                    });
}

bool XHttpClient::Get(std::string_view path, std::string_view extraHeaders, int abortDescriptor)
{
    return Exchange(extraHeaders, abortDescriptor, response, [&](KL::httpRequest &request) {
        request.acceptAnyStatus = true;
        request.open(AddressOf(useHttps, host, port, path));
    });
}

bool XHttpClient::Post(std::string_view body, std::string_view path, std::string_view extraHeaders,
                       int abortDescriptor)
{
    return Exchange(extraHeaders, abortDescriptor, response, [&](KL::httpRequest &request) {
        request.acceptAnyStatus = true;
        if (!body.empty())
            request.setPostData(std::string(body) + "\r\n", "");
        request.open(AddressOf(useHttps, host, port, path), "POST");
    });
}

bool XHttpConnection::Request(std::wstring_view path, std::wstring_view extraHeaders, int32_t timeLimitMs,
                              uint32_t flags)
{
    timeoutMs = timeLimitMs;
    return Exchange(XStr(extraHeaders).ToUTF8(), abortDescriptor, response, [&](KL::httpRequest &request) {
        request.open(AddressOf(flags & Secure, host.ToUTF8(), port, XStr(path).ToUTF8()));
    });
}
