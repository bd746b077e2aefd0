#pragma once

#include "tags/mp4/track.h"

namespace lib4pm
{

// A time scale says how many units make a second. Times of different scales are compared in this one.
constexpr uint32_t HundredNanoseconds = 10000000;

uint64_t ConvertTime(uint64_t time, uint32_t fromScale, uint32_t toScale);   // rounded

struct Chapter {
    uint64_t Start = 0;   // in units of 100 ns
    XStr Title;
};

// What a decoder needs to know of an MP4 file.
class mp4file
{
public:
    std::vector<mp4track> Tracks;
    uint32_t TimeScale = 0;
    uint64_t Duration = 0;
    std::vector<Chapter> Chapters;
    // Two of the file's tags bear on decoding. The other tags are read by ReadUdata.
    std::string EncodingTool;
    std::string GaplessInfo;   // the text of "iTunSMPB"

    void Open(file_reader &reader);

    const mp4track *FindTrackByCodec(uint32_t codec) const;
    // The part of a track that is music and not padding of the encoder: its first sample and their number,
    // for a decoder that delivers so many samples a second, each as many samples late as its delay says.
    std::pair<uint64_t, uint64_t> SubTrackRange(const mp4track &track, uint32_t sampleRate,
                                                uint32_t decoderDelay = 0) const;
    // The same where packets have no padding: what the edit list leaves of the track.
    std::pair<uint64_t, uint64_t> EditedRange(const mp4track &track, uint32_t sampleRate) const;
    bool IsNeroEncoded() const { return EncodingTool.find("Nero AAC codec") != std::string::npos; }
};

// The payload of the "udta" box of a file; empty when it has none.
XMem extract_udta(file_reader &reader);

}   // namespace lib4pm
