#pragma once

#include "core/text/text.h"
#include "net/media_file.h"

#include <optional>

// What the headers of a file state about its audio.
struct AudioHeader {
    XStr Codec;   // by ffmpeg's name
    uint16_t Channels = 0;
    uint32_t SampleRate = 0;
    int64_t DurationMs = 0;
    int64_t AudioSize = 0;   // in bytes

    int32_t BitRate() const;
};

// Reads Windows Media, Matroska, True Audio and AC-3 files. Starting ffmpeg for each file would take minutes
// in a large collection. Returns nothing for other formats, and where only ffmpeg knows which track it
// decodes or what the decoded audio is like.
std::optional<AudioHeader> ReadAudioHeader(XMediaFile &file);
