#pragma once

#include "net/media_file.h"

#include <optional>
#include <string>
#include <utility>
#include <vector>

// The format of a DSD file, and the offsets of its audio and tag. Both formats have an ID3v2 tag after the
// audio. In DSF files, some programs write it at the start instead.
struct DSDLayout {
    bool IsDSF = false;   // otherwise it is DSDIFF
    uint32_t SampleRate = 2822400;
    uint32_t Channels = 2;
    int64_t Samples = 0;   // per channel; a byte holds eight
    int64_t DataStart = 0;
    int64_t DataSize = 0;
    uint32_t BlockSize = 1;   // bytes of one channel before those of the next

    int64_t HeaderStart = 0;
    std::optional<int64_t> TagStart;
    std::string Title, Artist;   // of DSDIFF files, outside of the tag
    bool IsTruncated = false;

    std::vector<std::pair<XStr, int64_t>> Chunks;   // names and sizes
};

// Throws std::runtime_error when the file is no DSD file or can't be decoded.
DSDLayout ReadDSDLayout(XMediaFile &file);
