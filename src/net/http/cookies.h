#pragma once

#include <mutex>
#include <string>
#include <vector>

namespace KL
{

// Stores the cookies of responses. Expiry dates are ignored; the cookies are lost with the object.
class httpCookieStore
{
public:
    // Ignores a cookie whose Domain is neither the host nor a parent domain of it (RFC 6265 5.3).
    void setCookie(std::string_view host, std::string_view path, std::string_view setCookieValue);

    // Returns the cookies for a request, by descending name. If several have the same name, the last one set
    // is used.
    std::vector<std::pair<std::string, std::string>> getCookies(std::string_view host, std::string_view path,
                                                                bool allowHttpOnly, bool secure) const;

private:
    struct cookie {
        std::string name;
        std::string value;
        // With a leading dot, the cookie is valid for all subdomains; otherwise only for this host.
        std::string domain;
        std::string path;
        bool secure = false;
        bool httpOnly = false;
    };

    mutable std::mutex mutex_;
    std::vector<cookie> cookies_;
};

}   // namespace KL
