#pragma once

#include "net/media_file.h"

#include <optional>
#include <string_view>

// Where a file says that its audio ends. ffmpeg keeps quiet when the file ends before, or goes on.
struct StatedEnd {
    int64_t Offset;
    std::string_view Signature;   // that files of its format begin with; empty when ffmpeg plays on
};

// Of True Audio, Windows Media, Creative Voice and AU files whose writers knew it.
std::optional<StatedEnd> FindStatedEnd(XMediaFile &file);
