#pragma once

#include "core/files/file.h"

#include <optional>
#include <span>

// A file of bare little-endian integer samples, each in as many whole bytes as its bits need. They are read
// and written as numbers of 32 bits, of which the highest count. The path "-" is the standard stream.
class PcmFile
{
public:
    // Nothing when the file does not open, or the bits are not 1 to 32.
    static std::optional<PcmFile> OpenRead(std::wstring_view path, uint32_t bits);
    static std::optional<PcmFile> OpenWrite(std::wstring_view path, uint32_t bits);

    // How many came: fewer only at the end, where a part of a sample is dropped. Nothing after an error.
    std::optional<size_t> Read(std::span<int32_t> samples);
    [[nodiscard]] bool Write(std::span<const int32_t> samples);
    [[nodiscard]] bool Close() { return file_.Close(); }

private:
    explicit PcmFile(uint32_t bits) : containerBits_((bits + 7) / 8 * 8) {}

    uint32_t containerBits_;
    XFile file_;
    XMem bytes_;
};
