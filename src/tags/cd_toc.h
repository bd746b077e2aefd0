#pragma once

#include "core/memory.h"
#include "core/text/text.h"

#include <span>
#include <vector>

// A CD frame: 1/75 of a second of 16-bit stereo audio.
constexpr int32_t CDFramesPerSecond = 75;
constexpr int32_t CDSamplesPerFrame = 588;
constexpr int32_t CDBytesPerSample = 4;
constexpr int32_t CDBytesPerFrame = CDSamplesPerFrame * CDBytesPerSample;
constexpr int32_t CDLeadInFrames = 150;   // from the absolute time 00:00:00 to the address 0

struct CDTime {
    int32_t Minutes = 0;
    int32_t Seconds = 0;
    int32_t Frames = 0;

    bool operator==(const CDTime &) const = default;
};
CDTime LBAToMSF(int32_t address, bool addLeadIn);
int32_t MSFToLBA(const CDTime &time, bool subtractLeadIn);   // never below 0
constexpr int64_t FramesToMS(int64_t frames)
{
    return frames * 1000 / CDFramesPerSecond;
}

// A CD's table of contents as the drive reports it. Numbers of several bytes are big-endian.
struct TOCTRACK {
    static constexpr uint8_t LeadOut = 0xAA;

    uint8_t Reserved;
    uint8_t AdrControl;
    uint8_t TrackNumber;   // LeadOut behind the last track
    uint8_t Reserved2;
    uint8_t Address[4];

    bool IsData() const { return AdrControl & 4; }
    bool HasPreemphasis() const { return !IsData() && AdrControl & 1; }
    uint32_t GetAddress() const;
    void SetAddress(int32_t address);
    void SetTime(const CDTime &time);   // for the tables that hold minutes, seconds and frames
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

// The descriptors of the tracks. The lead-out's follows the last of them.
std::span<const TOCTRACK> TracksOf(const TOC &toc);
int CountAudioTracks(const TOC &toc);
bool TOCIsEnhancedCD(const TOC &toc);   // audio tracks followed by one data track

// A table of contents whose addresses are frames, in the form in which tags carry it: the number of audio
// tracks, the start of each track, the end of the disc; a data track before the audio comes last, as "X…".
XStr MakeCDTOCString(const TOC &toc);
TOC ParseCDTOCString(std::wstring_view text);

// Where the indexes of a track lie, in frames. Index 0 is the gap before the music at index 1. The tag
// element "_cdindex" tells them as "start:end:I0,position:I1,position".
struct CDIndex {
    int64_t Number;
    int64_t Frame;
};
std::vector<CDIndex> ParseCDIndexes(std::wstring_view text);
