#pragma once

#include "core/threads/streams.h"

#include <optional>
#include <vector>

// The status line and the headers of an HTTP message (RFC 9112 4, 5).

namespace KL
{

constexpr size_t MaxHeaderLineLength = 65536;

// Names ignore case. Values have no surrounding blanks.
struct headerList {
    std::vector<std::string> lines;

    std::optional<std::string> find(std::string_view name) const;   // returns the first value
    std::vector<std::string> values(std::string_view name) const;
    void remove(std::string_view name);
    std::string text() const;   // each line ends with CR LF
};

struct responseHead {
    std::string statusLine;
    unsigned statusCode = 0;
    std::string reason;
    headerList headers;

    std::string statusText() const { return reason + " (" + std::to_string(statusCode) + ")"; }
};

// Reads up to the empty line, and skips interim responses (1xx). Throws httpRequest::invalid_reply if the
// data is not a response, has too many lines, or nothing arrives, and network_error if it ends later.
responseHead readResponseHead(streamIn &stream, size_t maxLines);

}   // namespace KL
