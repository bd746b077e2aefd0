#pragma once

#include "core/files/read_errors.h"
#include "tags/replace_bytes.h"

#include <vector>

// A file with pending replacements. Offsets and sizes are those after the replacements, but the file itself
// stays unchanged until Commit. Several tags of a file can therefore be changed together or not at all.
class PendingEdit
{
public:
    explicit PendingEdit(XFile &file) : file_(file) {}

    int64_t GetSize() const;
    [[nodiscard]] bool ReadAt(int64_t offset, void *buffer, size_t length) const;
    [[nodiscard]] bool Replace(int64_t offset, int64_t length, XMem bytes);
    // Makes the replacements. If one of them has failed, succeeded is false, or the file can't be written, it
    // throws a runtime_error with the reason, and the file stays unchanged.
    void Commit(bool succeeded = true);

private:
    XFile &file_;
    const ReadErrorWatch watch_;
    std::vector<ByteReplacement> replacements_;   // sorted, with offsets in the unchanged file
};
