#pragma once

#include "audio/wave_format.h"
#include "net/media_file.h"
#include "tags/tag.h"

#include <string>

// The chunks of a Core Audio Format file, and what those that describe it say. All numbers are big-endian.

struct STCAFChunk {
    static constexpr int64_t HeaderSize = 12;

    std::string Id;
    int64_t Offset = 0;    // of its header
    int64_t Size = 0;      // of its body, as far as the file holds it
    bool IsOpen = false;   // its stored size is -1: up to the end of the file

    int64_t End() const { return Offset + HeaderSize + Size; }
};

class clCAFHandler
{
public:
    // Throws a std::runtime_error that says what is wrong.
    explicit clCAFHandler(XMediaFile &file);

    const STCAFChunk *FindChunk(std::string_view id) const;

    std::vector<STCAFChunk> Chunks;
    bool IsCutShort = false;   // a chunk claims more than the file holds
    bool IsWhole = true;       // the chunks end where the file ends
    std::string FormatId;      // "lpcm", "alac" …
    XWaveFormat Format;
    bool IsLittleEndian = false;
    int64_t TotalFrames = 0;   // of compressed audio
    NTag InfoEntries;          // by their keys in the information chunk

private:
    void ReadDescription(const XMem &body);
    void ParseInfoChunk(const XMem &body);
};
