#pragma once

#include "formats/framecodec/frame_codec.h"
#include "formats/m4a/packet_source.h"

// Decodes the packets of a file, and seeks to a frame.
class PacketDecoder
{
public:
    // Decodes the first packet, since the format is known only after that. Throws when it can't be decoded.
    PacketDecoder(std::unique_ptr<PacketSource> source, std::unique_ptr<FrameDecoder> decoder);

    const FrameFormat &Format() const { return format_; }
    AACKind Kind() const { return decoder_->Kind(); }
    int64_t PacketFrames() const { return packetFrames_; }

    void MoveTo(int64_t frame);   // requires that all packets have the length of the first
    void MoveTo(uint64_t packet, int64_t framesToSkip);
    // Replaces the samples by those of the next packet. If it is missing, damaged or has another format, they
    // are silence of the length of a packet.
    enum class Result { Audio, Missing, Damaged, End };
    Result Next(XMem &samples);

private:
    Result DecodeNext(XMem &samples);

    std::unique_ptr<PacketSource> source_;
    std::unique_ptr<FrameDecoder> decoder_;
    FrameFormat format_;
    XMem packet_;
    XMem first_;   // samples of the first packet, until Next returns them
    int64_t packetFrames_ = 0;
    int64_t skip_ = 0;   // frames
};
