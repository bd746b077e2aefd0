#pragma once

#include "core/files/file.h"

// A buffer in memory with the reading and writing functions of a file.
class XMemFile
{
public:
    using Where = XFile::Where;

    XMemFile() = default;
    explicit XMemFile(XMem bytes) : bytes_(std::move(bytes)) {}

    const XMem &Bytes() const { return bytes_; }
    int64_t GetSize() const { return static_cast<int64_t>(bytes_.size()); }
    int64_t Tell() const { return static_cast<int64_t>(position_); }

    size_t Read(void *buffer, size_t length, Where where = Where::Current);
    bool Write(const void *buffer, size_t length, Where where = Where::Current);
    // A position after the end extends the buffer with zeros; one before the start is taken as the start.
    bool Seek(int64_t offset, Where origin = Where::Start);
    bool ReadLine(XStr &line, bool utf16, bool utf8);

private:
    XMem bytes_;
    size_t position_ = 0;
};
