#include "net/http/head.h"

#include "net/http/request.h"
#include "net/protocol_text.h"

namespace KL
{

static bool IsNamed(std::string_view line, std::string_view name)
{
    return line.find(':') == name.size() && startsWithNoCase(line, name);
}

std::vector<std::string> headerList::values(std::string_view name) const
{
    std::vector<std::string> found;
    for (const std::string_view line : lines)
        if (IsNamed(line, name))
            found.emplace_back(trimmed(line.substr(name.size() + 1)));
    return found;
}

std::optional<std::string> headerList::find(std::string_view name) const
{
    const std::vector<std::string> found = values(name);
    return found.empty() ? std::nullopt : std::optional(found.front());
}

void headerList::remove(std::string_view name)
{
    std::erase_if(lines, [name](const std::string &line) { return IsNamed(line, name); });
}

std::string headerList::text() const
{
    std::string joined;
    for (const std::string &line : lines)
        joined += line + "\r\n";
    return joined;
}

// The protocol name is ignored, because radio servers send "ICY 200 OK".
static responseHead ParseStatusLine(std::string_view line)
{
    const size_t start = line.find_first_not_of(' ', line.find(' '));
    const std::string_view rest = line.substr(std::min(start, line.size()));
    const std::string_view code = rest.substr(0, rest.find(' '));
    if (code.size() != 3 || code.find_first_not_of("0123456789") != code.npos)
        throw httpRequest::invalid_reply();
    const std::string_view reason = trimmed(rest.substr(3));
    return {std::string(line),
            static_cast<unsigned>(parseDecimal(code)),
            std::string(reason.empty() ? "Unspecified HTTP Response" : reason),
            {}};
}

responseHead readResponseHead(streamIn &stream, size_t maxLines)
{
    responseHead head;
    std::string line;
    size_t count = 0;
    const auto readNext = [&] {
        const bool complete = tryReadLine(stream, line, MaxHeaderLineLength);
        if (!line.empty() && ++count > maxLines)
            throw httpRequest::invalid_reply();
        return complete;
    };
    do {
        readNext();
        head = ParseStatusLine(line);
        for (;;) {
            if (!readNext())
                throw network_error();
            if (line.empty())
                break;
            head.headers.lines.push_back(line);
        }
    } while (head.statusCode / 100 == 1);
    return head;
}

}   // namespace KL
