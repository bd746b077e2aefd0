#pragma once

#include "net/http/request.h"

namespace KL
{

// Identifies a version of a remote file, to detect that it was replaced.
struct resourceVersion {
    std::string entityTag;
    std::string lastModified;

    resourceVersion() = default;
    explicit resourceVersion(const httpRequest &response);

    bool differsFrom(const resourceVersion &other) const;
    // For the header If-Range; empty if the server sent no suitable value.
    std::string rangeCondition() const;
};

// A remote file over HTTP. Seeking sends a new request for the wanted offset, and so does reading after the
// connection was lost.
class fileHttp final : public fileIn
{
public:
    httpRequest request;
    double retryWindow = 10;   // opening and seeking are repeated for this many seconds after network errors

    void openAtOffset(std::string url, uint64_t offset = 0, std::string method = "GET");

    size_t read(void *buffer, size_t length) override { return readFully(*this, buffer, length); }
    size_t readSome(void *buffer, size_t length) override;
    bool canSeek() override { return seekable_.value_or(false); }
    void seek(uint64_t position) override;   // throws invalid_input if it is not possible
    uint64_t tell() override { return position_; }
    uint64_t size() override { return size_; }
    bool getHeader(const char *name, std::string &value) override { return request.header(name, value); }

    // Returns false if the server has answered a range request with the whole file. Every seek then has to
    // read everything before the new position.
    bool honoursRanges() { return canSeek() && !ignoresRanges_; }

private:
    void withRetry(const std::function<void()> &operation);
    void reopenAt(uint64_t offset);
    void seekTo(uint64_t target);
    void discard(uint64_t count);

    std::string url_;
    std::string method_;
    uint64_t position_ = 0;
    uint64_t size_ = UnknownSize;
    std::optional<bool> seekable_;   // set by the first response, like size_ and version_
    resourceVersion version_;
    bool ignoresRanges_ = false;
};

}   // namespace KL
