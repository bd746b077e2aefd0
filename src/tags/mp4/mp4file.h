#pragma once

#include "tags/mp4/track.h"

#include <optional>

namespace lib4pm
{

// A time scale is the number of units per second. This one is used to compare times with different scales.
constexpr uint32_t HundredNanoseconds = 10000000;

uint64_t ConvertTime(uint64_t time, uint32_t fromScale, uint32_t toScale);   // rounded

struct Chapter {
    uint64_t Start = 0;   // in units of 100 ns
    XStr Title;
};

// A part of the music that has its own title.
struct SubTrack {
    uint64_t Start = 0, End = 0;   // in units of 100 ns
    XStr Title;
};

// The properties of an MP4 file that a decoder needs.
class mp4file
{
public:
    std::vector<mp4track> Tracks;
    uint32_t TimeScale = 0;
    uint64_t Duration = 0;
    std::vector<Chapter> Chapters;
    // The two tags that affect decoding. ReadUdata reads the others.
    std::string EncodingTool;
    std::string GaplessInfo;   // the value of "iTunSMPB"

    void Open(file_reader &reader);

    const mp4track *FindTrackByCodec(uint32_t codec) const;
    // Returns one for each chapter, or a single one without chapters.
    std::vector<SubTrack> SubTracks() const;
    // Returns the first sample of the music and the number of samples, without the encoder's delay and
    // padding. The sample rate is that of the decoder's output, and decoderDelay the number of samples by
    // which the decoder delays it.
    std::pair<uint64_t, uint64_t> SubTrackRange(const mp4track &track, uint32_t sampleRate,
                                                uint32_t decoderDelay = 0) const;
    // Does the same for codecs without padding, using only the edit list. If it cuts something out, this
    // returns several ranges.
    std::vector<std::pair<uint64_t, uint64_t>> EditedRanges(const mp4track &track, uint32_t sampleRate) const;
    bool IsNeroEncoded() const { return EncodingTool.find("Nero AAC codec") != std::string::npos; }
};

// Returns the payload of the file's "udta" box, or nothing if there is none. QuickTime files have tags in a
// "meta" box beside it; movieMeta gets that whole box. Some programs give the tags to the only track instead;
// trackUdta gets the payload of its "udta" box.
XMem extract_udta(file_reader &reader, XMem *movieMeta = nullptr, XMem *trackUdta = nullptr);
// Returns that box of the track, if any. The range is that of the children of "moov".
std::optional<Box> FindTrackUdta(file_reader &reader, uint64_t start, uint64_t end);

}   // namespace lib4pm
