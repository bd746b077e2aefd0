#include "net/http/file.h"

#include "core/threads/waits.h"
#include "net/protocol_text.h"

namespace KL
{

constexpr uint64_t FarthestReadThrough = 16384;
constexpr int MaxConsecutiveRecoveries = 5;
// Waiting longer is pointless if a new connection can continue the transfer.
constexpr double SeekableTimeout = 10;
constexpr double StreamTimeout = 60;

namespace
{

struct Extent {
    uint64_t Start = 0;
    uint64_t Total = fileIn::UnknownSize;
};

// Returns which part of the file a response contains: "Content-Range: bytes 500-999/1000" (RFC 9110 14.4).
Extent ExtentOf(const httpRequest &request)
{
    const std::optional<uint64_t> length = request.contentLength();
    if (request.response().statusCode != 206) {
        const bool isChunked = request.response().headers.find("Transfer-Encoding").has_value();
        return {0, length && !isChunked ? *length : fileIn::UnknownSize};
    }
    const std::string range = request.headerValue("Content-Range");
    const size_t dash = range.find('-'), slash = range.find('/');
    if (!startsWithNoCase(range, "bytes ") || dash > slash || slash == range.npos)
        throw httpRequest::invalid_reply();
    const uint64_t start = parseDecimal(trimmed(range.substr(6, dash - 6)));
    if (range.ends_with("/*"))
        return {start, length ? start + *length : fileIn::UnknownSize};
    return {start, parseDecimal(range.substr(slash + 1))};
}

}   // namespace

resourceVersion::resourceVersion(const httpRequest &response)
    : entityTag(response.headerValue("ETag")), lastModified(response.headerValue("Last-Modified"))
{
    // If both dates are equal, the server generates the file for each request, and the date identifies
    // nothing.
    if (response.headerEquals("Date", lastModified))
        lastModified.clear();
}

// A value that is missing in one of the responses doesn't count as different.
bool resourceVersion::differsFrom(const resourceVersion &other) const
{
    const auto differ = [](const std::string &a, const std::string &b) {
        return !a.empty() && !b.empty() && a != b;
    };
    return entityTag.empty() || other.entityTag.empty() ? differ(lastModified, other.lastModified)
                                                        : differ(entityTag, other.entityTag);
}

// RFC 9110 13.1.5: weak tags are not allowed, and the date is used only if there is no tag.
std::string resourceVersion::rangeCondition() const
{
    if (entityTag.empty())
        return lastModified;
    return entityTag.starts_with("W/") ? "" : entityTag;
}

void fileHttp::withRetry(const std::function<void()> &operation)
{
    retryOnNetworkError(
        operation, [this] { request.reset(); }, retryWindow);
}

void fileHttp::openAtOffset(std::string url, uint64_t offset, std::string method)
{
    url_ = std::move(url);
    method_ = std::move(method);
    seekable_.reset();
    request.rangeCondition.clear();
    withRetry([&] { reopenAt(offset); });
}

void fileHttp::reopenAt(uint64_t offset)
{
    request.connection.setTimeout(SeekableTimeout);
    request.open(url_, method_, offset == 0 ? httpRequest::NoOffset : offset);
    const Extent extent = ExtentOf(request);
    const resourceVersion version(request);
    if (!seekable_) {
        seekable_ = request.isSeekable();
        size_ = extent.Total;
        version_ = version;
        request.rangeCondition = version.rangeCondition();
    }
    const bool isWhole = request.response().statusCode != 206;
    const bool hasOtherSize = extent.Total != size_ && extent.Total != UnknownSize && size_ != UnknownSize;
    if (hasOtherSize || version.differsFrom(version_)) {
        request.reset();
        throw httpRequest::error("the file on the server has changed");
    }
    if (!isWhole && extent.Start != offset) {
        request.reset();
        throw httpRequest::invalid_reply();
    }
    if (!*seekable_)
        request.connection.setTimeout(StreamTimeout);
    if (isWhole && offset > 0) {
        ignoresRanges_ = true;
        discard(offset);
    }
    position_ = offset;
}

void fileHttp::discard(uint64_t count)
{
    if (request.skip(count) != count)
        throw network_error();
}

void fileHttp::seek(uint64_t position)
{
    if (position != position_ || !request.connection.isOpen())
        withRetry([&] { seekTo(position); });
}

void fileHttp::seekTo(uint64_t target)
{
    if (!canSeek() || target > size_)
        throw invalid_input();
    if (target == size_)
        request.reset();
    else if (request.connection.isOpen() && target >= position_ &&
             (target - position_ <= FarthestReadThrough || ignoresRanges_))
        discard(target - position_);
    else
        reopenAt(target);
    position_ = target;
}

size_t fileHttp::readSome(void *buffer, size_t length)
{
    length = std::min<uint64_t>(length, size_ - position_);
    for (int recoveries = 0; length > 0; ++recoveries) {
        try {
            const size_t count = request.readSome(buffer, length);
            if (count == 0 && size_ != UnknownSize)
                throw network_error();
            position_ += count;
            return count;
        } catch (const network_error &) {
            if (!canSeek() || recoveries == MaxConsecutiveRecoveries)
                throw;
        }
        request.reset();
        abortableSleep(1);
        seek(position_);
    }
    return 0;
}

}   // namespace KL
