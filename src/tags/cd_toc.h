#pragma once

#include "core/memory.h"
#include "core/text/text.h"

#include <vector>

// A CD's table of contents as the drive reports it. Numbers of several bytes are big-endian.
struct TOCTRACK {
    static constexpr uint8_t LeadOut = 0xAA;

    uint8_t Reserved;
    uint8_t AdrControl;
    uint8_t TrackNumber;   // LeadOut behind the last track
    uint8_t Reserved2;
    uint8_t Address[4];

    bool IsData() const { return AdrControl & 4; }
    uint32_t GetAddress() const;
};

struct TOC {
    uint8_t TOCLength[2];
    uint8_t FirstTrack;
    uint8_t LastTrack;
    TOCTRACK Tracks[100];
};
static_assert(sizeof(TOC) == 804);

TOC CopyTOCClamped(const TOC &toc);    // with track numbers that a CD can have
TOC TOCFromBytes(const XMem &bytes);   // those of the tag element "_cdtoc"
XMem TOCToBytes(const TOC &toc);       // up to the end of the disc

// A table of contents whose addresses are frames, in the form in which tags carry it: the number of audio
// tracks, the start of each track, the end of the disc; a data track before the audio comes last, as "X…".
XStr MakeCDTOCString(const TOC &toc);
TOC ParseCDTOCString(std::wstring_view text);

// Where the indexes of a track lie, in frames. Index 0 is the gap before the music at index 1. The tag
// element
// "_cdindex" tells them as "start:end:I0,position:I1,position".
struct CDIndex {
    int64_t Number;
    int64_t Frame;
};
std::vector<CDIndex> ParseCDIndexes(std::wstring_view text);
