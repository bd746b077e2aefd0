#pragma once

#include "core/files/file.h"

#include <memory>

class RemoteFile;

// The input of decoders: a local file or a URL. URLs are accessed through the user's proxy, and an abort of
// the thread interrupts their waits. No function throws.
class XMediaFile
{
public:
    using Where = XFile::Where;

    XMediaFile();
    ~XMediaFile();

    static bool IsURL(std::wstring_view source);
    static XStr GetContentType(std::wstring_view source);   // empty for local files and if opening fails

    bool Open(std::wstring_view source);
    void Attach(int descriptor);   // the caller still has to close it
    void Close();
    bool IsOpen() const { return remote_ || file_.IsOpen(); }
    bool IsRemote() const { return remote_ != nullptr; }
    const XStr &Source() const { return source_; }
    // Returns the media type from the server without parameters; empty for local files.
    XStr ContentType() const;
    XStr DescribeOpenFailure() const;   // call this directly after Open
    // Returns why a read has failed, or an empty text. For URLs, all later reads then fail, too.
    const XStr &TransferFailure() const { return failure_; }

    // Reads up to length bytes. Returns fewer only at the end or after an error.
    size_t Read(void *buffer, size_t length, Where where = Where::Current, bool *error = nullptr);
    bool ReadExactly(void *buffer, size_t length) { return Read(buffer, length) == length; }
    // Reads exactly length bytes and keeps the position. For live streams, this works only at the start, and
    // only before the first Read.
    bool ReadAt(int64_t offset, void *buffer, size_t length);
    bool CanSeek() const;   // true for everything except live streams
    bool Seek(int64_t offset, Where origin = Where::Start);
    // Downloads the complete file if the server sent no length, for formats that can't be read in order.
    // Returns false for endless streams; TransferFailure has the reason.
    bool FetchWhole();
    bool StepBack();   // moves back one byte; in live streams, possible only within the stored start
    int64_t Tell() const { return remote_ ? position_ : file_.Tell(); }
    int64_t GetSize(bool *error = nullptr) const;   // 0 and an error for live streams
    bool IsEOF() const { return !CanSeek() || Tell() == GetSize(); }

private:
    template <class Operation>
    bool Transfer(Operation operation);

    XStr source_;
    XFile file_;
    std::unique_ptr<RemoteFile> remote_;
    int64_t position_ = 0;   // position in the remote file
    XStr failure_;
};
