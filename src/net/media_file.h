#pragma once

#include "core/files/file.h"

// The input of the decoders: a file, or what an address names on a web server. Addresses can't be opened yet.
class XMediaFile
{
public:
    using Where = XFile::Where;

    static bool IsURL(std::wstring_view source);

    bool Open(std::wstring_view source);
    // For sources that may have no end.
    bool OpenStreaming(std::wstring_view source) { return Open(source); }
    void Attach(int descriptor) { file_.Attach(descriptor); }   // stays the caller's
    void Close() { file_.Close(); }
    bool IsOpen() const { return file_.IsOpen(); }
    const XStr &Source() const { return file_; }
    // What the server says that the source is; empty for files.
    XStr ContentType() const { return {}; }

    // Up to length bytes; fewer only at the end or after an error.
    size_t Read(void *buffer, size_t length, Where where = Where::Current, bool *error = nullptr)
    {
        return file_.Read(buffer, length, where, error);
    }
    bool ReadExactly(void *buffer, size_t length) { return Read(buffer, length) == length; }
    bool ReadAt(int64_t offset, void *buffer, size_t length)   // exactly; the position stays
    {
        return file_.ReadAt(offset, buffer, length);
    }
    bool CanSeek() const { return true; }
    bool Seek(int64_t offset, Where origin = Where::Start) { return file_.Seek(offset, origin); }
    int64_t Tell() const { return file_.Tell(); }
    int64_t GetSize(bool *error = nullptr) const { return file_.GetSize(error); }
    bool IsEOF() const { return Tell() == GetSize(); }

private:
    XFile file_;
};
