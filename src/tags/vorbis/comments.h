#pragma once

#include "core/memory.h"

#include <span>
#include <string>
#include <vector>

// The comments of an Ogg Vorbis, Opus or FLAC file: the name of the encoder library, and texts of the form
// NAME=value in UTF-8.
struct VorbisComments {
    std::string Vendor;
    std::vector<std::string> List;

    bool operator==(const VorbisComments &) const = default;

    // Both functions handle only the comments themselves, without the data that formats add around them. Read
    // removes the bytes that it has read.
    bool Read(std::span<const uint8_t> &bytes);
    void AppendTo(XMem &bytes) const;
};
