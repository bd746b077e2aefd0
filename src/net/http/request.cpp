#include "net/http/request.h"

#include "core/text/web_text.h"
#include "core/threads/abort.h"
#include "net/http/authorization.h"
#include "net/protocol_text.h"

#include <algorithm>

namespace KL
{

constexpr size_t MaxHeaderLines = 1000;

// The state of one call of open, which may take several requests.
struct httpRequest::exchange {
    std::string method;
    std::string range;   // value of the Range header; empty for none
    headerList headers;
    unsigned redirectsLeft = 0;
    urlParts url;
    urlParts proxy;
    bool serverAnswered = false;   // the credentials were sent for a challenge
    bool proxyAnswered = false;

    bool isSecure() const { return url.scheme == "https"; }
    // Returns whether the proxy handles the request itself. For https it only provides a tunnel.
    bool asksProxy() const { return !proxy.host.empty() && !isSecure(); }
};

static bool IsRedirect(unsigned status)
{
    return status == 301 || status == 302 || status == 303 || status == 307 || status == 308;
}

static bool IsListed(std::string_view host, std::string_view domains)
{
    return std::ranges::any_of(splitTokens(domains), [host](std::string_view domain) {
        return domain == "*" || isInDomain(host, domain.substr(domain.starts_with('.')));
    });
}

void httpRequest::addHeaderLine(std::string_view line)
{
    if (line.find_first_of("\r\n") != line.npos)
        throw std::invalid_argument("invalid HTTP header");
    if (!line.empty())
        extraHeaders_.lines.emplace_back(line);
}

void httpRequest::addHeaders(std::string_view lines)
{
    for (const std::string &line : splitString(lines, "\r\n"))
        addHeaderLine(line);
}

void httpRequest::setProxyURL(std::string url, std::string exceptions)
{
    proxyURL_ = std::move(url);
    proxyExceptions_ = std::move(exceptions);
}

void httpRequest::setPostData(std::string_view bytes, std::string contentType)
{
    postData_ = bytes;
    postContentType_ = std::move(contentType);
}

void httpRequest::open(std::string_view url, const std::string &method, uint64_t rangeStart,
                       uint64_t rangeEnd)
{
    response_ = {};
    if (extraHeaders_.find("Range"))
        throw invalid_input();
    extraHeaders_.remove("Connection");
    exchange state;
    state.method = method;
    state.headers = extraHeaders_;
    state.redirectsLeft = maxRedirects;
    if (rangeStart != NoOffset || rangeEnd != NoOffset)
        state.range = "bytes=" + std::to_string(rangeStart == NoOffset ? 0 : rangeStart) + '-' +
                      (rangeEnd == NoOffset ? "" : std::to_string(rangeEnd));
    aimAt(state, url);
    for (;;) {
        roundTrip(state);
        if (IsRedirect(response_.statusCode))
            followRedirect(state);
        else if (!acceptChallenge(state))
            break;
    }
    if (response_.statusCode / 100 != 2 && !acceptAnyStatus)
        throwForStatus();
}

void httpRequest::aimAt(exchange &state, std::string_view url)
{
    if (!parseURL(state.url, url) || !(state.isSecure() || (state.url.scheme == "http" && !requireTLS)))
        throw bad_url();
    state.url.path = escapeURL(state.url.path);
    state.proxy = IsListed(state.url.host, proxyExceptions_) ? urlParts() : parseProxyURL(proxyURL_);
    state.serverAnswered = false;
    finalURL_ = buildURL(state.url);
}

// Between responses, a server sends no data. If the socket is readable, the server has closed the connection.
bool httpRequest::canReuse()
{
    return connection.isOpen() && reusable_ && body_.isFinished() && !connection.canReadNow();
}

void httpRequest::roundTrip(const exchange &state)
{
    checkAbort();
    checkInternetAccess();
    const std::string message = buildHead(state) + buildBody(state.method);
    const urlParts &peer = state.asksProxy() ? state.proxy : state.url;
    const bool tunnels = !state.proxy.host.empty() && !state.asksProxy();
    const endpoint wanted = {peer.host, peer.port, peer.scheme == "https", tunnels ? proxyURL_ : ""};
    response_ = {};
    try {
        if (wanted != connectedTo_ || !canReuse()) {
            connection.tunnelProxy = wanted.tunnelProxy;
            try {
                connection.connect(wanted.host, wanted.port,
                                   wanted.secure ? connection.Secure : connection.Plain);
            } catch (const network_error &error) {
                if (state.asksProxy())
                    throw proxyError(state.proxy, error);
                throw;
            }
            connectedTo_ = wanted;
        }
        connection.write(message.data(), message.size());
        response_ = readResponseHead(connection, MaxHeaderLines);
    } catch (...) {
        reset();
        throw;
    }
    reusable_ = keepAlive && !headerEquals("Connection", "close");
    body_ = state.method == "HEAD" ? bodyReader() : bodyReader(response_);
    for (const std::string &value : response_.headers.values("Set-Cookie"))
        cookies.setCookie(state.url.host, state.url.path, value);
}

std::string httpRequest::buildHead(const exchange &state) const
{
    const urlParts &url = state.url;
    const std::string authority = url.host + portSuffix(url);
    const std::string target = state.asksProxy() ? "http://" + authority + url.path : url.path;
    std::string head = state.method + ' ' + target + " HTTP/1.1\r\n";
    const auto add = [&head](const char *name, const std::string &value) {
        if (!value.empty())
            head.append(name).append(": ").append(value).append("\r\n");
    };
    // Over an unencrypted connection, credentials are sent only after a challenge.
    const auto authorization = [&state](const urlParts &peer, const std::string &uri, bool preemptive) {
        const challengeList challenges = httpChallengeCache::lookup(challengeCacheKey(peer));
        const bool due = !peer.user.empty() && (preemptive || !challenges.empty());
        return due ? httpAuthorization(state.method, challenges, credentialsText(peer), uri) : "";
    };
    std::string cookieList;
    for (const auto &[name, value] : cookies.getCookies(url.host, url.path, true, state.isSecure()))
        cookieList += (cookieList.empty() ? "" : "; ") + name + '=' + value;

    add("Host", authority);
    add("Authorization", authorization(url, url.path, state.isSecure()));
    add("Proxy-Authorization", state.asksProxy() ? authorization(state.proxy, target, false) : "");
    add("Range", state.range);
    add("If-Range", state.range.empty() ? "" : rangeCondition);
    add("Connection", keepAlive ? "" : "close");
    add("Accept", state.headers.find("Accept") ? "" : "*/*");
    add("Cookie", cookieList);
    return head + state.headers.text();
}

// Returns the body with the headers that describe it and the empty line that ends the header.
std::string httpRequest::buildBody(const std::string &method) const
{
    if (method != "POST" && method != "PUT" && method != "NOTIFY")
        return "\r\n";
    if (postData_.empty())
        return "Content-Type: application/x-www-form-urlencoded\r\nContent-Length: 0\r\n\r\n\r\n";
    const std::string type = postContentType_.empty() ? "" : "Content-Type: " + postContentType_ + "\r\n";
    return "Content-Length: " + std::to_string(postData_.size()) + "\r\n" + type + "\r\n" + postData_;
}

// Returns true if the request has to be repeated with credentials.
bool httpRequest::acceptChallenge(exchange &state)
{
    const bool fromProxy = response_.statusCode == 407 && state.asksProxy();
    const urlParts &peer = fromProxy ? state.proxy : state.url;
    bool &answered = fromProxy ? state.proxyAnswered : state.serverAnswered;
    if ((!fromProxy && response_.statusCode != 401) || peer.user.empty() || std::exchange(answered, true))
        return false;
    const challengeList challenges =
        response_.headers.values(fromProxy ? "Proxy-Authenticate" : "WWW-Authenticate");
    if (challenges.empty())
        throw error(response_.statusText());
    httpChallengeCache::store(challengeCacheKey(peer), challenges);
    return true;
}

void httpRequest::followRedirect(exchange &state)
{
    const auto location = response_.headers.find("Location");
    if ((state.method != "GET" && state.method != "HEAD") || state.redirectsLeft-- == 0 || !location)
        throw invalid_reply();
    urlParts next;
    if (!parseURL(next, resolveURL(finalURL_, *location)))
        throw bad_url();
    if (!sameOrigin(state.url, next)) {
        state.headers.remove("Authorization");
        state.headers.remove("Cookie");
    } else if (!state.url.user.empty()) {
        next.user = state.url.user;
        next.password = state.url.password;
    }
    // Some servers redirect to a path that is not percent-encoded. One without "%" may be right as it is,
    // such as "/;stream.mp3".
    if (const auto [path, query] = splitPathQuery(next);
        path.find(' ') != path.npos || (path.find('%') != path.npos && percentDecode(path) == path))
        next.path = percentEncode(path, KeptInPaths) + query;
    aimAt(state, buildURL(next));
}

// Services that are not available in a region say so in the body of the error response.
static bool IsRegionRefusal(httpRequest &request)
{
    try {
        char start[1024];
        return request.headerValue("Content-Type").starts_with("text/") &&
               std::string_view(start, request.read(start, sizeof start)).find("notukerror") !=
                   std::string::npos;
    } catch (const user_abort &) {
        throw;
    } catch (const std::runtime_error &) {
        return false;
    }
}

void httpRequest::throwForStatus()
{
    const std::string text = response_.statusText();
    switch (response_.statusCode) {
    case 400:
        throw bad_request(text);
    case 401:
        throw auth_error(text);
    case 403:
        throw denied(IsRegionRefusal(*this) ? "ni" : text);
    case 404:
        throw file_not_found();
    case 405:
        throw method_not_allowed(text);
    default:
        throw error(text);
    }
}

void httpRequest::reset()
{
    reusable_ = false;
    connection.close();
    connectedTo_ = {};
}

bool httpRequest::header(std::string_view name, std::string &value) const
{
    const auto found = response_.headers.find(name);
    if (found)
        value = *found;
    return found.has_value();
}

bool httpRequest::headerEquals(std::string_view name, std::string_view text) const
{
    const auto found = response_.headers.find(name);
    return found && equalsNoCase(*found, text);
}

bool httpRequest::isSeekable() const
{
    return response_.statusCode == 206 ||
           (response_.headers.find("Content-Length") && !headerEquals("Accept-Ranges", "none"));
}

size_t httpRequest::readSome(void *buffer, size_t length)
{
    if (!body_.isFinished() && !connection.isOpen())
        throw network_error();
    const size_t count = body_.readSome(connection, buffer, length);
    if (body_.isFinished() && !reusable_)
        connection.close();
    return count;
}

}   // namespace KL
