#pragma once

#include "core/files/file.h"

#include <span>

struct ByteReplacement {
    int64_t Offset;
    int64_t Length;
    XMem Bytes;

    int64_t End() const { return Offset + Length; }
    int64_t Growth() const { return std::ssize(Bytes) - Length; }
};

// Replaces parts of an open file and moves the data after them. The replacements must be sorted by offset.
// After a failure (such as a full disk) the file is unchanged; after a kill it is the old or the new one. If
// more than a short part at the end would have to move, a new file replaces the old one, also for the
// descriptor. Temporary files and files without a path are changed without these safeguards.
[[nodiscard]] bool ReplaceBytes(XFile &file, std::span<const ByteReplacement> replacements);
[[nodiscard]] bool ReplaceBytes(XFile &file, int64_t offset, int64_t length, XMem bytes);
