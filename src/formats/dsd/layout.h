#pragma once

#include "net/media_file.h"

#include <optional>
#include <utility>
#include <vector>

// Where the audio and the tag of a DSD file are. DSF files carry an ID3v2 tag behind the audio or, against
// the rules, before everything else.
struct DSDLayout {
    bool IsDSF = false;   // else DSDIFF
    uint32_t SampleRate = 2822400;
    uint32_t Channels = 2;
    int64_t Samples = 0;   // of each channel, eight in a byte
    int64_t DataStart = 0;
    int64_t DataSize = 0;
    uint32_t BlockSize = 1;   // so many bytes of a channel stand together

    int64_t HeaderStart = 0;
    std::optional<int64_t> TagStart;
    bool IsCut = false;   // the file is shorter than it says

    std::vector<std::pair<XStr, int64_t>> Chunks;   // names and sizes
};

// Throws std::runtime_error for what is no DSD file and for what can't be decoded.
DSDLayout ReadDSDLayout(XMediaFile &file);
