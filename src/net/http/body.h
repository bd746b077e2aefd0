#pragma once

#include "net/http/head.h"

namespace KL
{

// Determines where the body of a response ends (RFC 9112 6.3): by its length, by its chunks, or when the
// connection closes.
class bodyReader
{
public:
    bodyReader() = default;   // a response without a body
    explicit bodyReader(const responseHead &head);

    // Returns 0 at the end. Throws if the body is truncated or a chunk is malformed.
    size_t readSome(streamIn &connection, void *buffer, size_t length);
    bool isFinished() const { return remaining_ == 0 && framing_ == Framing::Length; }

private:
    enum class Framing { Length, FirstChunk, LaterChunk, Close };

    void beginChunk(streamIn &connection);

    Framing framing_ = Framing::Length;
    uint64_t remaining_ = 0;   // bytes left in the body or the current chunk
};

// Returns nothing if the header is missing. Throws httpRequest::invalid_reply if it is not a number.
std::optional<uint64_t> contentLengthOf(const headerList &headers);

}   // namespace KL
