#pragma once

#include "audio/wave_format.h"
#include "formats/aiff/channel_layout.h"
#include "net/media_file.h"
#include "tags/tag.h"

#include <string>

// The chunks of a Core Audio Format file, and the contents of its format and information chunks. All numbers
// in the file are big-endian.

struct STCAFChunk {
    static constexpr int64_t HeaderSize = 12;

    std::string Id;
    int64_t Offset = 0;    // of the header
    int64_t Size = 0;      // of the body; smaller than stated if the file is truncated
    bool IsOpen = false;   // the stored size is -1, which means up to the end of the file

    int64_t End() const { return Offset + HeaderSize + Size; }
};

class clCAFHandler
{
public:
    // Throws a std::runtime_error with the reason when the file is invalid.
    explicit clCAFHandler(XMediaFile &file);

    const STCAFChunk *FindChunk(std::string_view id) const;

    std::vector<STCAFChunk> Chunks;
    bool IsTruncated = false;   // the last chunk exceeds the file
    bool IsIntact = true;       // the chunks end at the end of the file, or before the tags after them
    std::string FormatId;       // "lpcm", "alac" …
    XWaveFormat Format;
    bool IsLittleEndian = false;
    ChannelLayout Layout;
    int64_t Frames = 0;   // of compressed audio, without its padding
    NTag InfoEntries;     // by their keys in the information chunk

private:
    void ReadDescription(const XMem &body);
    void ParseInfoChunk(const XMem &body);
};
