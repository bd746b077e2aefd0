#pragma once

#include "core/text/text.h"

#include <utility>

// Addresses taken apart and put together (RFC 3986).

namespace KL
{

struct urlParts {
    std::string scheme;     // in lower case
    std::string user;       // percent-decoded
    std::string password;   // percent-decoded
    std::string host;       // as written; an IPv6 address keeps its brackets
    std::string port;       // as written, or the default of the scheme
    std::string path;       // with the query, without the fragment; starts with "/"
};

// False without a scheme or a default for it, and for a host that is empty or holds blanks or control bytes.
bool parseURL(urlParts &parts, std::string_view text, const char *defaultScheme = nullptr);
std::string buildURL(const urlParts &parts);
// An empty text gives empty parts. Throws invalid_proxy_url.
urlParts parseProxyURL(std::string_view text);

bool hasScheme(std::string_view text);   // begins with a valid scheme and "://"
// The address that a location means when it is found at the base. Throws invalid_input for a base without
// scheme.
std::string resolveURL(std::string_view base, std::string_view location);
// Percent-encodes what can't stand in a request line: blanks, control bytes and all beyond ASCII.
std::string escapeURL(std::string_view text);

uint32_t defaultPort(std::string_view scheme);   // 0 when it has none
std::string portSuffix(const urlParts &parts);   // ":8080"; empty for the default port
std::string_view withoutBrackets(std::string_view host);
bool isIPAddress(std::string_view host);
bool isInDomain(std::string_view host, std::string_view domain);   // the domain itself, or a name below it
bool sameOrigin(const urlParts &a, const urlParts &b);
std::string credentialsText(const urlParts &parts);                          // "user:password"
std::pair<std::string, std::string> splitPathQuery(const urlParts &parts);   // the query keeps its "?"

}   // namespace KL

// The UTF-8 bytes, percent-encoded except for letters and digits.
XStr URLEncode(std::wstring_view text);
// For the CDDB protocol: "@" and blanks become "+".
void EscapeFormValue(XStr &text, bool escapeAmpersand);
// A bare host name is taken for http.
void SplitURL(std::wstring_view url, XStr &host, uint32_t &port, XStr &path, XStr *scheme = nullptr);
