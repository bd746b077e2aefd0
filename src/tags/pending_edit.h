#pragma once

#include "core/files/read_errors.h"
#include "tags/replace_bytes.h"

#include <vector>

// A file as it will be after some replacements. Offsets and sizes are those of that future file; the real one
// is not touched before Commit. So the several tags of one file change together or not at all.
class PendingEdit
{
public:
    explicit PendingEdit(XFile &file) : file_(file) {}

    int64_t GetSize() const;
    [[nodiscard]] bool ReadAt(int64_t offset, void *buffer, size_t length) const;
    [[nodiscard]] bool Replace(int64_t offset, int64_t length, const XMem &bytes);
    // Makes the replacements when all of them succeeded. Otherwise, and when the file can't be written, it
    // throws a runtime_error that says why, and the file stays as it was.
    void Commit(bool succeeded = true);

private:
    XFile &file_;
    const ReadErrorWatch watch_;
    std::vector<ByteReplacement> replacements_;   // in order, with the offsets of the real file
};
