#pragma once

#include "net/http/request.h"

namespace KL
{

// What a response says to tell a resource from one that replaces it.
struct resourceVersion {
    std::string entityTag;
    std::string lastModified;

    resourceVersion() = default;
    explicit resourceVersion(const httpRequest &response);

    bool differsFrom(const resourceVersion &other) const;
    std::string rangeCondition() const;   // for If-Range; empty when nothing is good enough
};

// A resource on a web server as a file: it is requested again from the wanted offset to move in it, and when
// the connection breaks.
class fileHttp final : public fileIn
{
public:
    httpRequest request;
    double retryWindow = 10;   // seconds for which opening and seeking are tried again after network errors

    void openAtOffset(std::string url, uint64_t offset = 0, std::string method = "GET");

    size_t read(void *buffer, size_t length) override { return readFully(*this, buffer, length); }
    size_t readSome(void *buffer, size_t length) override;
    bool canSeek() override { return seekable_.value_or(false); }
    void seek(uint64_t position) override;   // throws invalid_input where it can't
    uint64_t tell() override { return position_; }
    uint64_t size() override { return size_; }
    bool getHeader(const char *name, std::string &value) override { return request.header(name, value); }

    // False once the server has answered a range with the whole: every seek then costs all that lies before
    // it.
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
    std::optional<bool> seekable_;   // decided by the first response, like the size and the version
    resourceVersion version_;
    bool ignoresRanges_ = false;
};

}   // namespace KL
