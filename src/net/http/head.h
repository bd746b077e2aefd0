#pragma once

#include "core/threads/streams.h"

#include <optional>
#include <vector>

// The status line and the header fields of a message (RFC 9112 4, 5).

namespace KL
{

constexpr size_t LongestHeadLine = 4096;

// Names are compared without regard to the case; values come without the blanks around them.
struct headerList {
    std::vector<std::string> lines;

    std::optional<std::string> find(std::string_view name) const;   // the first
    std::vector<std::string> values(std::string_view name) const;
    void remove(std::string_view name);
    std::string text() const;   // each line with its CR LF
};

struct responseHead {
    std::string statusLine;
    unsigned statusCode = 0;
    std::string reason;
    headerList headers;

    std::string statusText() const { return reason + " (" + std::to_string(statusCode) + ")"; }
};

// Reads up to the empty line, passing over interim (1xx) responses. Throws httpRequest::invalid_reply for
// what is no response or has more lines than allowed, and network_error when the stream ends inside of one.
responseHead readResponseHead(streamIn &stream, size_t mostLines);

}   // namespace KL
