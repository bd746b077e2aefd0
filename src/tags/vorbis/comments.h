#pragma once

#include "core/memory.h"

#include <span>
#include <string>
#include <vector>

// The comments of an Ogg Vorbis, Opus or FLAC file: the name of the library that wrote the file, and texts of
// the form NAME=value, all in UTF-8.
struct VorbisComments {
    std::string Vendor;
    std::vector<std::string> List;

    bool operator==(const VorbisComments &) const = default;

    // Both leave out what a format puts around the comments. Reading cuts off what it read.
    bool Read(std::span<const uint8_t> &bytes);
    void AppendTo(XMem &bytes) const;
};
