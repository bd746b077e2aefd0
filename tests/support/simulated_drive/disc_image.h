#pragma once

#include "core/memory.h"

#include <array>
#include <string>

constexpr int FrameBytes = 2352;

inline uint8_t ToBCD(int number)
{
    return static_cast<uint8_t>(number / 10 * 16 + number % 10);
}
std::array<uint8_t, 3> ToMSF(int frames);   // minutes, seconds, frames

// A disc that is read from a CUE sheet and its BIN file.
class DiscImage
{
public:
    struct Track {
        int Number = 0;
        int Session = 1;
        uint8_t Control = 0;
        int GapStart = -1;
        std::vector<int> Indexes = {};   // addresses, from index 1
        std::string ISRC = {};
        std::string Title = {};
        std::string Performer = {};

        bool IsData() const { return Control & 4; }
    };

    DiscImage(const std::string &folder, const std::string &sheet);
    ~DiscImage();
    DiscImage(const DiscImage &) = delete;

    std::vector<Track> Tracks;
    std::vector<int> LeadOuts;   // one for each session
    std::string UPC;

    const Track &TrackAt(int frame) const;                       // outside the tracks: the first or last one
    bool IsRecorded(int frame) const;                            // the frame is part of a track or its gap
    void ReadAudio(int64_t firstSample, uint8_t *frame) const;   // silence outside the first session
    std::array<uint8_t, 16> SubchannelQ(int frame, bool inBCD) const;
    XMem CDTextPacks() const;

private:
    void ParseLine(const std::string &folder, const std::string &line);
    void AddTextPacks(XMem &packs, uint8_t type, std::string Track::*text) const;

    Track album_;   // the CD-Text of the album
    std::string cdTextFile_;
    int file_ = -1;
};
