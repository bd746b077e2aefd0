#pragma once

#include "net/media_file.h"

#include <optional>
#include <string_view>

// The end of the audio as a file's headers state it. ffmpeg does not report when the file ends before, or
// when more audio follows.
struct StatedEnd {
    int64_t Offset;
    std::string_view Signature;   // of the format; empty if ffmpeg also decodes what follows the end
};

// Supports True Audio, Windows Media, MLP, Creative Voice and AU files. Returns nothing if the headers state
// no end.
std::optional<StatedEnd> FindStatedEnd(XMediaFile &file);
