/*
 * Splits URLs into parts, joins them again and resolves relative locations, working on text alone.
 * parseURL cuts off the scheme, fragment and path, then leaves the rest to ParseAuthority, which
 * needs the scheme to fill in a default port. buildURL goes the opposite way and drops that port
 * again through portSuffix. The comparisons of origins and the proxy settings rely on parts in
 * this normalized form.
 */
#include "net/url.h"

#include "core/text/web_text.h"
#include "net/exceptions.h"
#include "net/protocol_text.h"

#include <arpa/inet.h>

namespace KL
{

constexpr size_t None = std::string_view::npos;

bool hasScheme(std::string_view text)
{
    const size_t end = text.find("://");
    if (end == None || end == 0)
        return false;
    const std::string scheme = lowerCase(text.substr(0, end));
    return scheme[0] >= 'a' && scheme.find_first_not_of("abcdefghijklmnopqrstuvwxyz0123456789+-.") == None;
}

uint32_t defaultPort(std::string_view scheme)
{
    static constexpr std::pair<std::string_view, uint32_t> ports[] = {
        {"http", 80}, {"https", 443}, {"ftp", 21}, {"ftpes", 21}, {"ftps", 990}};
    for (const auto &[name, port] : ports)
        if (equalsNoCase(scheme, name))
            return port;
    return 0;
}

// Splits "me:a@b@host:81" into user "me", password "a@b", host "host" and port "81". Searching for
// the last "@" lets a password contain one. Expects parts.scheme to be set.
static void ParseAuthority(urlParts &parts, std::string_view authority)
{
    if (const size_t at = authority.rfind('@'); at != None) {
        const std::string_view userInfo = authority.substr(0, at);
        const size_t colon = userInfo.find(':');
        parts.user = percentDecode(userInfo.substr(0, colon));
        parts.password = colon == None ? "" : percentDecode(userInfo.substr(colon + 1));
        authority.remove_prefix(at + 1);
    }
    // The colons inside "[::1]" don't introduce a port, whereas "[::1]:8080" is split at its last
    // colon.
    const size_t colon = authority.starts_with('[') && authority.ends_with(']') ? None : authority.rfind(':');
    parts.host = authority.substr(0, colon);
    if (colon != None)
        parts.port = authority.substr(colon + 1);
    if (parts.port.empty() && defaultPort(parts.scheme) != 0)
        parts.port = std::to_string(defaultPort(parts.scheme));
}

bool parseURL(urlParts &parts, std::string_view text, const char *defaultScheme)
{
    // Clears results of an earlier call, so text must not point into the strings of parts.
    parts = {};
    if (hasScheme(text)) {
        parts.scheme = lowerCase(text.substr(0, text.find("://")));
        text.remove_prefix(parts.scheme.size() + 3);
    } else if (defaultScheme) {
        parts.scheme = defaultScheme;
    } else {
        return false;
    }
    // The fragment goes first, because a "/" or "?" within it must not end the authority.
    text = text.substr(0, text.find('#'));
    const std::string_view authority = text.substr(0, text.find_first_of("/?"));
    text.remove_prefix(authority.size());
    parts.path = std::string(text.starts_with('/') ? "" : "/").append(text);
    ParseAuthority(parts, authority);
    const std::string endpoint = parts.host + parts.port;
    return !parts.host.empty() && !hasControlBytes(endpoint) && endpoint.find(' ') == None;
}

std::string portSuffix(const urlParts &parts)
{
    return parts.port.empty() || parts.port == std::to_string(defaultPort(parts.scheme)) ? ""
                                                                                         : ':' + parts.port;
}

// Encodes the user and password again, because parseURL decoded them. A password without a user is
// left out.
std::string buildURL(const urlParts &parts)
{
    std::string text = parts.scheme.empty() ? "" : parts.scheme + "://";
    if (!parts.user.empty()) {
        text += percentEncode(parts.user, KeptInNames);
        if (!parts.password.empty())
            text += ':' + percentEncode(parts.password, KeptInNames);
        text += '@';
    }
    return text + parts.host + portSuffix(parts) + parts.path;
}

// "proxy:3128" is taken as http; a scheme other than http and https throws, even if the URL is
// well-formed.
urlParts parseProxyURL(std::string_view text)
{
    urlParts parts;
    if (!text.empty() &&
        (!parseURL(parts, text, "http") || (parts.scheme != "http" && parts.scheme != "https")))
        throw invalid_proxy_url();
    return parts;
}

std::string resolveURL(std::string_view base, std::string_view location)
{
    if (hasScheme(location))
        return std::string(location);
    if (!hasScheme(base))
        throw invalid_input();
    const size_t authority = base.find("://") + 3;
    // Only the scheme and its colon are kept from the base, since the location brings its own
    // slashes and host.
    if (location.starts_with("//"))
        return std::string(base.substr(0, authority - 2)).append(location);

    // A slash in the query must not be mistaken for part of the path.
    base = base.substr(0, base.find_first_of("?#"));
    const std::string origin(base.substr(0, base.find('/', authority)));
    if (location.starts_with('/'))
        return origin + std::string(location);
    std::string path = base.size() > origin.size() ? std::string(base.substr(origin.size())) : "/";
    // A location that is only a query keeps the last path segment: "/a/b" and "?y" give "/a/b?y".
    if (!location.starts_with('?'))
        path.erase(path.rfind('/') + 1);
    // Searching from size - 2 skips the trailing slash and finds the one before it. At the root, a
    // further "../" removes nothing.
    for (; location.starts_with("./") || location.starts_with("../");
         location.remove_prefix(location.find('/') + 1))
        if (location.starts_with("../") && path.size() > 1)
            path.erase(path.rfind('/', path.size() - 2) + 1);
    return origin + path.append(location);
}

// Leaves "%" alone, so that sequences already encoded aren't encoded twice: "a b%20" becomes
// "a%20b%20".
std::string escapeURL(std::string_view text)
{
    std::string escaped;
    for (const char c : text) {
        const auto byte = static_cast<uint8_t>(c);
        if (byte > ' ' && byte < 0x7F)
            escaped += c;
        else
            escaped += '%' + toHexString(byte, 2);
    }
    return escaped;
}

// The result points into the argument's text and must not outlive it.
std::string_view withoutBrackets(std::string_view host)
{
    return host.starts_with('[') && host.ends_with(']') ? host.substr(1, host.size() - 2) : host;
}

// inet_pton needs a terminated string, hence the copy. An in6_addr is large enough for either kind
// of address.
bool isIPAddress(std::string_view host)
{
    const std::string text(withoutBrackets(host));
    in6_addr address;
    return inet_pton(AF_INET, text.c_str(), &address) == 1 ||
           inet_pton(AF_INET6, text.c_str(), &address) == 1;
}

bool isInDomain(std::string_view host, std::string_view domain)
{
    return equalsNoCase(withoutBrackets(host), withoutBrackets(domain)) ||
           (!isIPAddress(host) && lowerCase(host).ends_with('.' + lowerCase(domain)));
}

bool sameOrigin(const urlParts &a, const urlParts &b)
{
    return a.scheme == b.scheme && a.host == b.host && a.port == b.port;
}

std::string credentialsText(const urlParts &parts)
{
    return parts.user.empty() || parts.password.empty() ? parts.user : parts.user + ':' + parts.password;
}

std::pair<std::string, std::string> splitPathQuery(const urlParts &parts)
{
    // Without a "?", the minimum turns npos into the length, which makes the query empty.
    const size_t mark = std::min(parts.path.find('?'), parts.path.size());
    return {parts.path.substr(0, mark), parts.path.substr(mark)};
}

}   // namespace KL

XStr URLEncode(std::wstring_view text)
{
    return XStr::FromUTF8(KL::percentEncode(XStr(text).ToUTF8(), ""));
}

void EscapeFormValue(XStr &text, bool escapeAmpersand)
{
    text.Replace(L"@", L"+");
    text.Replace(L" ", L"+");
    if (escapeAmpersand)
        text.Replace(L"&", L"&amp;");
}

// The result of parseURL isn't passed on, so callers must be prepared for an empty host.
void SplitURL(std::wstring_view url, XStr &host, uint32_t &port, XStr &path, XStr *scheme)
{
    KL::urlParts parts;
    KL::parseURL(parts, XStr(url).ToUTF8(), "http");
    host = XStr::FromUTF8(parts.host);
    path = XStr::FromUTF8(parts.path);
    port = static_cast<uint32_t>(XStr::FromUTF8(parts.port).ToInt64());
    if (port == 0)
        port = parts.scheme == "https" ? 443 : 80;
    if (scheme)
        *scheme = XStr::FromUTF8(parts.scheme);
}
