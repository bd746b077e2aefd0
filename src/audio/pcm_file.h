#pragma once

#include "core/files/file.h"

#include <optional>
#include <span>

// A file of little-endian integer samples without a header. Each sample has as many whole bytes as its bits
// need. Read and Write use 32-bit numbers whose highest bits are valid. The path "-" stands for standard
// input or output.
class PcmFile
{
public:
    // Return nothing if the file can't be opened or bits is not 1 to 32.
    static std::optional<PcmFile> OpenRead(std::wstring_view path, uint32_t bits);
    static std::optional<PcmFile> OpenWrite(std::wstring_view path, uint32_t bits);

    // Returns the number of samples read, which is smaller only at the end of the file, or nothing after an
    // error. An incomplete sample at the end is ignored.
    std::optional<size_t> Read(std::span<int32_t> samples);
    [[nodiscard]] bool Write(std::span<const int32_t> samples);
    [[nodiscard]] bool Close() { return file_.Close(); }

private:
    explicit PcmFile(uint32_t bits) : containerBits_((bits + 7) / 8 * 8) {}

    uint32_t containerBits_;
    XFile file_;
    XMem bytes_;
};
