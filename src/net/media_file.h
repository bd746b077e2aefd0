#pragma once

#include "core/files/file.h"

#include <memory>

class RemoteFile;

// The input of the decoders: a file, or what an address names on a web server. Addresses are reached through
// the user's proxy, and their waits end when the thread is aborted. Nothing here throws.
class XMediaFile
{
public:
    using Where = XFile::Where;

    XMediaFile();
    ~XMediaFile();

    static bool IsURL(std::wstring_view source);
    static XStr GetContentType(std::wstring_view source);   // empty for files, and when it can't be opened

    bool Open(std::wstring_view source);
    void Attach(int descriptor);   // stays the caller's
    void Close();
    bool IsOpen() const { return remote_ || file_.IsOpen(); }
    bool IsRemote() const { return remote_ != nullptr; }
    const XStr &Source() const { return source_; }
    // What the server says that the source is, without parameters; empty for files.
    XStr ContentType() const;
    XStr DescribeOpenFailure() const;   // right after Open
    // Why the transfer from the server broke off for good; empty while it has not. No read succeeds
    // afterwards.
    const XStr &TransferFailure() const { return failure_; }

    // Up to length bytes; fewer only at the end or after an error.
    size_t Read(void *buffer, size_t length, Where where = Where::Current, bool *error = nullptr);
    bool ReadExactly(void *buffer, size_t length) { return Read(buffer, length) == length; }
    // Exactly; the position stays. Of a live stream only the start can be had, when asked for before it is
    // Read.
    bool ReadAt(int64_t offset, void *buffer, size_t length);
    bool CanSeek() const;   // all but a live stream can
    bool Seek(int64_t offset, Where origin = Where::Start);
    // For formats that can't be read in order: fetches all of what came without a length. False for radio,
    // which has no end; the reason is the transfer's failure.
    bool FetchWhole();
    bool StepBack();   // by a byte; a live stream can while nothing but its start has been read
    int64_t Tell() const { return remote_ ? position_ : file_.Tell(); }
    int64_t GetSize(bool *error = nullptr) const;   // of a live stream 0, and an error
    bool IsEOF() const { return !CanSeek() || Tell() == GetSize(); }

private:
    template <class Operation>
    bool Transfer(Operation operation);

    XStr source_;
    XFile file_;
    std::unique_ptr<RemoteFile> remote_;
    int64_t position_ = 0;   // in the remote file
    XStr failure_;
};
