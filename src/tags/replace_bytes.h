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

// Puts bytes in the place of others in an open file; what lies behind them moves. The replacements are in the
// order of their offsets. A failure, a full disk included, leaves the file as it was; a kill leaves the old
// or the new file. Where more than a short end of the file would have to move, a new file takes its place and
// its descriptor. Only in a file that is temporary or has no path are the bytes moved, with less care.
[[nodiscard]] bool ReplaceBytes(XFile &file, std::span<const ByteReplacement> replacements);
[[nodiscard]] bool ReplaceBytes(XFile &file, int64_t offset, int64_t length, XMem bytes);
