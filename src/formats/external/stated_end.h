#pragma once

#include "net/media_file.h"

#include <optional>
#include <string_view>

// The end of the audio as a file's headers state it. ffmpeg does not report when the file ends before, and
// may decode what follows.
struct StatedEnd {
    int64_t Offset;
    // Begins further audio, if it occurs after the end. If empty, the headers may be wrong, so that anything
    // but tags may be audio.
    std::string_view Signature;
    // The size of the last samples, if the headers leave them out, so that ffmpeg would not decode them.
    int64_t HiddenBytes = 0;
};

// Supports True Audio, Windows Media, Matroska, MLP, Creative Voice and AU files. Returns nothing if the
// headers state no end.
std::optional<StatedEnd> FindStatedEnd(XMediaFile &file);
