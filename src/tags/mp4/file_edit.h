#pragma once

#include "core/files/file.h"
#include "tags/mp4/readers.h"

#include <vector>

namespace lib4pm
{

// Changes a file in place, all or nothing: what was overwritten comes back unless Commit is reached.
class FileEdit
{
public:
    explicit FileEdit(XFile &file);
    ~FileEdit();
    FileEdit(const FileEdit &) = delete;
    FileEdit &operator=(const FileEdit &) = delete;

    // Writes only what differs from what is there. The space for it is taken beforehand.
    void Write(uint64_t offset, ByteView bytes);
    void Sync();
    void Commit(uint64_t size);   // gives the file its final size

private:
    struct Overwritten {
        uint64_t Offset;
        XMem Bytes;
    };

    XFile &file_;
    uint64_t size_;
    std::vector<Overwritten> overwritten_;
    bool committed_ = false;
};

}   // namespace lib4pm
