#pragma once

#include "core/text/text.h"

#include <utility>

// Parses and formats URLs (RFC 3986).

namespace KL
{

struct urlParts {
    std::string scheme;     // in lower case
    std::string user;       // percent-decoded
    std::string password;   // percent-decoded
    std::string host;       // as written; IPv6 addresses keep their brackets
    std::string port;       // as written, or the default port of the scheme
    std::string path;       // with the query but without the fragment; starts with "/"
};

// Returns false if the scheme is missing, or if the host is empty or has blanks or control characters.
bool parseURL(urlParts &parts, std::string_view text, const char *defaultScheme = nullptr);
std::string buildURL(const urlParts &parts);
// An empty text returns empty parts. Throws invalid_proxy_url.
urlParts parseProxyURL(std::string_view text);

bool hasScheme(std::string_view text);   // whether it starts with a valid scheme and "://"
// Returns the absolute URL of a location that is relative to base. Throws invalid_input if base has no
// scheme.
std::string resolveURL(std::string_view base, std::string_view location);
// Percent-encodes characters that a request line can't contain: blanks, control and non-ASCII characters.
std::string escapeURL(std::string_view text);

uint32_t defaultPort(std::string_view scheme);   // 0 for unknown schemes
std::string portSuffix(const urlParts &parts);   // ":8080"; empty for the default port
std::string_view withoutBrackets(std::string_view host);
bool isIPAddress(std::string_view host);
bool isInDomain(std::string_view host, std::string_view domain);   // also true for subdomains
bool sameOrigin(const urlParts &a, const urlParts &b);
std::string credentialsText(const urlParts &parts);                          // "user:password"
std::pair<std::string, std::string> splitPathQuery(const urlParts &parts);   // the query starts with "?"

}   // namespace KL

// Percent-encodes the UTF-8 bytes of all characters except ASCII letters and digits.
XStr URLEncode(std::wstring_view text);
// Replaces "@" and blanks with "+".
void EscapeFormValue(XStr &text, bool escapeAmpersand);
// A host name without a scheme means http.
void SplitURL(std::wstring_view url, XStr &host, uint32_t &port, XStr &path, XStr *scheme = nullptr);
