#pragma once

#include "core/files/file.h"

#include <span>

// Puts bytes in the place of others in an open file; what lies behind them moves. Writes no more than has
// changed. A failure, a full disk included, leaves the file as it was. A crash leaves the old or the new
// bytes: where one system call can't make the change, a new file takes the place, and the descriptor, of one
// that has a path and is not temporary.
bool ReplaceBytes(XFile &file, int64_t offset, int64_t length, const XMem &bytes);

struct ByteReplacement {
    int64_t Offset;
    int64_t Length;
    std::span<const uint8_t> Bytes;
};
// Makes several replacements at once, in such a new file. They are in the order of their offsets.
bool ReplaceInNewFile(XFile &file, std::span<const ByteReplacement> replacements);
