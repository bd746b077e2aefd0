#pragma once

#include "core/memory.h"
#include "core/text/text.h"

#include <span>
#include <vector>

// A CD frame has 1/75 second of 16-bit stereo audio.
constexpr int32_t CDFramesPerSecond = 75;
constexpr int32_t CDSamplesPerFrame = 588;
constexpr int32_t CDBytesPerSample = 4;
constexpr int32_t CDBytesPerFrame = CDSamplesPerFrame * CDBytesPerSample;
constexpr int32_t CDLeadInFrames = 150;   // from the absolute time 00:00:00 to block address 0
constexpr int32_t SessionGapFrames =
    11400;   // the lead-out of one session, the lead-in and pregap of the next

struct CDTime {
    int32_t Minutes = 0;
    int32_t Seconds = 0;
    int32_t Frames = 0;

    bool operator==(const CDTime &) const = default;
};
CDTime LBAToMSF(int32_t address, bool addLeadIn);
int32_t MSFToLBA(const CDTime &time, bool subtractLeadIn);   // at least 0
constexpr int64_t FramesToMS(int64_t frames)
{
    return frames * 1000 / CDFramesPerSecond;
}

// The table of contents of a CD as returned by the drive. Numbers with several bytes are big-endian.
struct TOCTRACK {
    static constexpr uint8_t LeadOut = 0xAA;

    uint8_t Reserved;
    uint8_t AdrControl;
    uint8_t TrackNumber;   // LeadOut for the entry after the last track
    uint8_t Reserved2;
    uint8_t Address[4];

    bool IsData() const { return AdrControl & 4; }
    bool HasPreemphasis() const { return !IsData() && AdrControl & 1; }
    uint32_t GetAddress() const;
    void SetAddress(int32_t address);
    void SetTime(const CDTime &time);   // for tables with minutes, seconds and frames instead of addresses
};

struct TOC {
    uint8_t TOCLength[2];
    uint8_t FirstTrack;
    uint8_t LastTrack;
    TOCTRACK Tracks[100];
};
static_assert(sizeof(TOC) == 804);

TOC CopyTOCClamped(const TOC &toc);    // limits the track numbers to the valid range
TOC TOCFromBytes(const XMem &bytes);   // reads the tag element "_cdtoc"
XMem TOCToBytes(const TOC &toc);       // without the unused entries

// Returns the entries of the tracks. The entry after them is the lead-out.
std::span<const TOCTRACK> TracksOf(const TOC &toc);
int CountAudioTracks(const TOC &toc);
bool TOCIsEnhancedCD(const TOC &toc);   // audio tracks, followed by one data track

// The id by which the database CDDB identifies a disc, from the lengths of its tracks.
uint32_t ComputeCDDBDiscId(const TOC &toc);

// Converts a table of contents to the text format used in tags: the number of audio tracks, the start of each
// track and the end of the disc, all in frames. A data track before the audio comes last, as "X…".
XStr MakeCDTOCString(const TOC &toc);
TOC ParseCDTOCString(std::wstring_view text);

// The positions of a track's indexes in frames. Index 0 is the pregap, and the music starts at index 1. The
// tag element "_cdindex" stores them as "start:end:I0,position:I1,position".
struct CDIndex {
    int64_t Number;
    int64_t Frame;
};
std::vector<CDIndex> ParseCDIndexes(std::wstring_view text);
