#pragma once

#include <cstdint>
#include <vector>

#include <ogg/ogg.h>
#include <speex/speex.h>
#include <speex/speex_header.h>
#include <speex/speex_stereo.h>

// libspeex, set up from the header packet of a stream.
class SpeexFrameDecoder
{
public:
    explicit SpeexFrameDecoder(const ogg_packet &header);   // throws when it is none that can be decoded
    ~SpeexFrameDecoder();
    SpeexFrameDecoder(const SpeexFrameDecoder &) = delete;
    SpeexFrameDecoder &operator=(const SpeexFrameDecoder &) = delete;

    const SpeexHeader &Header() const { return header_; }
    int64_t PacketSamples() const
    {
        return int64_t{frameSize_} * header_.frames_per_packet;
    }                        // of a channel
    int Lookahead() const;   // the samples by which the decoder's output is late
    // Appends the packet's frames, interleaved. False when it is damaged.
    bool Decode(const ogg_packet &packet, std::vector<int16_t> &samples);

private:
    SpeexHeader header_;
    void *state_;
    SpeexStereoState *stereo_;
    SpeexBits bits_;
    int frameSize_ = 0;
};
