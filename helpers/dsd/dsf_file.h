#pragma once

#include "core/files/file.h"

// Writes a DSF file. Everything throws std::runtime_error.
class DSFFile
{
public:
    DSFFile(std::wstring_view path, uint32_t channels, uint32_t sampleRate);

    // The next bytes of each channel, equally many. The first sample of a byte is its lowest bit.
    void Add(const std::vector<XMem> &channels);
    // So many samples of each channel count; what was added beyond them, less than a block, is dropped.
    void Finish(uint64_t samples);

private:
    void WriteBlocks();
    void WriteHeader(uint64_t samples);

    XFile file_;
    uint32_t sampleRate_;
    std::vector<XMem> waiting_;   // the last one or two blocks of each channel
    uint64_t dataBytes_ = 0;
};
