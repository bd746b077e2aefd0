#include "net/http/body.h"

#include "net/http/request.h"
#include "net/protocol_text.h"

namespace KL
{

static uint64_t ParseSize(uint64_t (&parse)(std::string_view), std::string_view digits)
{
    try {
        return parse(digits);
    } catch (const std::runtime_error &) {
        throw httpRequest::invalid_reply();
    }
}

std::optional<uint64_t> contentLengthOf(const headerList &headers)
{
    const auto text = headers.find("Content-Length");
    if (text && text->empty())
        throw httpRequest::invalid_reply();
    return text ? std::optional(ParseSize(parseDecimal, *text)) : std::nullopt;
}

bodyReader::bodyReader(const responseHead &head)
{
    if (head.statusCode == 204 || head.statusCode == 304)
        return;
    const std::string codings = head.headers.find("Transfer-Encoding").value_or("");
    if (const auto tokens = splitTokens(codings); !tokens.empty() && equalsNoCase(tokens[0], "chunked")) {
        framing_ = Framing::FirstChunk;
        return;
    }
    framing_ = Framing::Close;
    try {
        if (const auto length = contentLengthOf(head.headers)) {
            framing_ = Framing::Length;
            remaining_ = *length;
        }
    } catch (const httpRequest::invalid_reply &) {
        // An invalid length is treated as unknown.
    }
}

void bodyReader::beginChunk(streamIn &connection)
{
    const auto expectEmptyLine = [&connection] {
        if (!readLine(connection, MaxHeaderLineLength).empty())
            throw httpRequest::invalid_reply();
    };
    if (framing_ == Framing::LaterChunk)
        expectEmptyLine();
    remaining_ = ParseSize(parseHex, readLine(connection, MaxHeaderLineLength));
    if (remaining_ == 0)
        expectEmptyLine();
    framing_ = remaining_ == 0 ? Framing::Length : Framing::LaterChunk;
}

size_t bodyReader::readSome(streamIn &connection, void *buffer, size_t length)
{
    if (length == 0)
        return 0;
    if (framing_ == Framing::Close)
        return connection.readSome(buffer, length);
    if (remaining_ == 0 && framing_ != Framing::Length)
        beginChunk(connection);
    if (remaining_ == 0)
        return 0;
    const size_t count = connection.readSome(buffer, std::min<uint64_t>(length, remaining_));
    if (count == 0 && framing_ == Framing::Length)
        throw network_error();
    if (count == 0)
        throw httpRequest::invalid_reply();
    remaining_ -= count;
    return count;
}

}   // namespace KL
