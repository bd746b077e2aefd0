#pragma once

#include <mutex>
#include <string>
#include <vector>

namespace KL
{

// The cookies that responses have set. They live as long as the store, whatever expiry they name.
class httpCookieStore
{
public:
    // One whose Domain is neither the host nor a parent of it is dropped (RFC 6265 5.3).
    void setCookie(std::string_view host, std::string_view path, std::string_view setCookieValue);

    // Names and values for a request, in descending order of the names. Of equal names the last one set
    // counts.
    std::vector<std::pair<std::string, std::string>> getCookies(std::string_view host, std::string_view path,
                                                                bool allowHttpOnly, bool secure) const;

private:
    struct cookie {
        std::string name;
        std::string value;
        std::string domain;   // with a leading dot: the hosts below it; otherwise that host alone
        std::string path;
        bool secure = false;
        bool httpOnly = false;
    };

    mutable std::mutex mutex_;
    std::vector<cookie> cookies_;
};

}   // namespace KL
