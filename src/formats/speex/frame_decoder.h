#pragma once

#include <cstdint>
#include <vector>

#include <ogg/ogg.h>
#include <speex/speex.h>
#include <speex/speex_header.h>
#include <speex/speex_stereo.h>

// Decodes packets with libspeex.
class SpeexFrameDecoder
{
public:
    explicit SpeexFrameDecoder(const ogg_packet &header);   // throws when the header is invalid
    ~SpeexFrameDecoder();
    SpeexFrameDecoder(const SpeexFrameDecoder &) = delete;
    SpeexFrameDecoder &operator=(const SpeexFrameDecoder &) = delete;

    const SpeexHeader &Header() const { return header_; }
    // The samples per channel in one packet.
    int64_t PacketSamples() const { return int64_t{frameSize_} * header_.frames_per_packet; }
    int Lookahead() const;   // the decoder's delay in samples
    // Appends the packet's samples, interleaved. Returns false when the packet is damaged.
    bool Decode(const ogg_packet &packet, std::vector<int16_t> &samples);

private:
    SpeexHeader header_;
    void *state_;
    SpeexStereoState *stereo_;
    SpeexBits bits_;
    int frameSize_ = 0;
};
