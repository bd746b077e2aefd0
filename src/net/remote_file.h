#pragma once

#include "core/files/file.h"
#include "net/http/file.h"

#include <list>

// A file on a server that can be read at any offset. Decoders jump between the header, the tags and the audio
// of a file. Since each jump would need a new request, the last blocks are cached. If the server doesn't
// support ranges, the data is stored in a temporary file. Live streams can be read only in order, except for
// their start. Every failure throws.
class RemoteFile
{
public:
    explicit RemoteFile(std::wstring_view url);

    bool IsLive() const { return size_ < 0; }
    int64_t Size() const { return size_; }
    XStr ContentType() const { return contentType_; }

    // Returns fewer bytes only at the end.
    size_t ReadAt(int64_t offset, void *buffer, size_t length);
    // Reads a live stream without storing the data. The offset must be where the last call ended.
    size_t ReadSequentially(int64_t offset, void *buffer, size_t length);
    // Whether everything received from a live stream so far is still stored.
    bool HasStoredAll() { return http_.tell() == start_.size(); }

    // Some servers send files without a length, as if they were live streams. This function downloads the
    // complete file, which can then be read at any offset. Call it before ReadSequentially.
    void FetchWhole();

private:
    struct Block {
        int64_t Offset = 0;
        XMem Bytes;
    };

    const Block &BlockAt(int64_t offset);
    void Fetch(Block &block);
    void SpoolUpTo(int64_t end);
    void Spool(const void *bytes, size_t count);
    size_t ReadStart(int64_t offset, void *buffer, size_t length);

    KL::fileHttp http_;
    int64_t size_ = -1;
    bool isRadio_ = false;
    XStr contentType_;
    std::list<Block> blocks_;   // the most recently used block is the first
    XFile spool_;
    int64_t spooled_ = 0;
    XMem start_;   // the start of a live stream
};
