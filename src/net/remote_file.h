#pragma once

#include "core/files/file.h"
#include "net/http/file.h"

#include <list>

// What an address names, read at any offset. Decoders jump between the head, the tags and the audio of a
// file, and each jump would cost a request: the blocks read last are kept. What a server sends without ranges
// is collected in a temporary file. A live stream can be read in order only, except for its start. Every
// failure throws.
class RemoteFile
{
public:
    explicit RemoteFile(std::wstring_view url);

    bool IsLive() const { return size_ < 0; }
    int64_t Size() const { return size_; }
    XStr ContentType() const { return contentType_; }

    // Fewer bytes only at the end.
    size_t ReadAt(int64_t offset, void *buffer, size_t length);
    // The same for a live stream, without keeping the bytes: the offset is where the last call ended.
    size_t ReadOn(int64_t offset, void *buffer, size_t length);
    bool HasKeptAll() { return http_.tell() == start_.size(); }   // that a live stream has brought so far

    // Some servers send files without a length, which makes them look live. This waits for the end, and from
    // then on they can be read anywhere. Call it before ReadOn.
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
    std::list<Block> blocks_;   // the one used last comes first
    XFile spool_;
    int64_t spooled_ = 0;
    XMem start_;   // of a live stream
};
