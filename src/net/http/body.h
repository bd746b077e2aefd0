#pragma once

#include "net/http/head.h"

namespace KL
{

// Finds the end of a response's body (RFC 9112 6.3): by its length, by its chunks, or with the connection.
class bodyReader
{
public:
    bodyReader() = default;   // no body
    explicit bodyReader(const responseHead &head);

    // 0 at the end. Throws when the body is cut short or its chunks are malformed.
    size_t readSome(streamIn &connection, void *buffer, size_t length);
    bool isFinished() const { return remaining_ == 0 && framing_ == Framing::Length; }

private:
    enum class Framing { Length, FirstChunk, LaterChunk, Close };

    void beginChunk(streamIn &connection);

    Framing framing_ = Framing::Length;
    uint64_t remaining_ = 0;   // of the body, or of the current chunk
};

// Nothing when there is no such header. Throws httpRequest::invalid_reply when it is no number.
std::optional<uint64_t> contentLengthOf(const headerList &headers);

}   // namespace KL
