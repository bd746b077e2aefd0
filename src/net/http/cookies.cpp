#include "net/http/cookies.h"

#include "net/protocol_text.h"
#include "net/url.h"

#include <map>

namespace KL
{

using NameAndValue = std::pair<std::string, std::string>;

static std::vector<NameAndValue> SplitAttributes(std::string_view text)
{
    std::vector<NameAndValue> attributes;
    for (const std::string &part : splitString(text, ";")) {
        const std::string_view attribute = trimmed(part);
        const size_t sign = attribute.find('=');
        if (!attribute.empty())
            attributes.emplace_back(attribute.substr(0, sign),
                                    sign == attribute.npos ? "" : attribute.substr(sign + 1));
    }
    return attributes;
}

static bool MaySetFor(std::string_view host, std::string_view domain)
{
    if (domain.starts_with('.'))
        domain.remove_prefix(1);
    const bool isTopLevel = domain.find('.') == domain.npos;
    return isTopLevel ? equalsNoCase(host, domain) : isInDomain(host, domain);
}

static bool DomainMatches(std::string_view host, std::string_view domain)
{
    return domain.starts_with('.') ? lowerCase(host).ends_with(lowerCase(domain))
                                   : equalsNoCase(host, domain);
}

static bool PathMatches(std::string_view path, std::string_view prefix)
{
    return path.starts_with(prefix) &&
           (prefix.ends_with('/') || path.size() == prefix.size() || path[prefix.size()] == '/');
}

void httpCookieStore::setCookie(std::string_view host, std::string_view path, std::string_view setCookieValue)
{
    const std::vector<NameAndValue> attributes = SplitAttributes(setCookieValue);
    if (attributes.empty())
        return;
    cookie added = {attributes[0].first, attributes[0].second, std::string(host), std::string(path)};
    for (size_t i = 1; i < attributes.size(); ++i) {
        const std::string name = lowerCase(attributes[i].first);
        if (name == "domain")
            added.domain = attributes[i].second;
        else if (name == "path")
            added.path = attributes[i].second;
        added.secure |= name == "secure";
        added.httpOnly |= name == "httponly";
    }
    const std::lock_guard lock(mutex_);
    if (MaySetFor(host, added.domain))
        cookies_.push_back(std::move(added));
}

std::vector<NameAndValue> httpCookieStore::getCookies(std::string_view host, std::string_view path,
                                                      bool allowHttpOnly, bool secure) const
{
    std::map<std::string, NameAndValue, std::greater<>> byName;
    const std::lock_guard lock(mutex_);
    for (const cookie &one : cookies_)
        if ((allowHttpOnly || !one.httpOnly) && (secure || !one.secure) && DomainMatches(host, one.domain) &&
            PathMatches(path, one.path))
            byName[lowerCase(one.name)] = {one.name, one.value};
    std::vector<NameAndValue> result;
    for (auto &entry : byName)
        result.push_back(std::move(entry.second));
    return result;
}

}   // namespace KL
