#pragma once

#include "core/files/file.h"

// Writes a DSF file. Everything throws std::runtime_error.
class DSFFile
{
public:
    DSFFile(std::wstring_view path, uint32_t channels, uint32_t sampleRate);

    // Appends bytes to each channel, the same number to all. The lowest bit of a byte is its first sample.
    void Add(const std::vector<XMem> &channels);
    // Completes the file. Discards what was added after the given number of samples per channel, which must
    // be less than a block.
    void Finish(uint64_t samples);

private:
    void WriteBlocks();
    void WriteHeader(uint64_t samples);

    XFile file_;
    uint32_t sampleRate_;
    std::vector<XMem> pending_;   // of each channel, less than two blocks
    uint64_t dataBytes_ = 0;
};
