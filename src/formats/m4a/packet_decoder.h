#pragma once

#include "formats/framecodec/frame_codec.h"
#include "formats/m4a/packet_source.h"

// Decodes the packets of a file from any frame on.
class PacketPlayer
{
public:
    // Decodes the first packet: only then is it known what will come. Throws when that can't be done.
    PacketPlayer(std::unique_ptr<PacketSource> source, std::unique_ptr<FrameDecoder> decoder);

    const FrameFormat &Format() const { return format_; }
    AACKind Kind() const { return decoder_->Kind(); }
    int64_t PacketFrames() const { return packetFrames_; }

    void MoveTo(int64_t frame);   // where all packets are as long as the first
    void MoveTo(uint64_t packet, int64_t framesIntoIt);
    // Replaces the samples by those of the next packet. One that is missing, damaged or of another format
    // gives silence of its length.
    enum class Result { Audio, Missing, Damaged, End };
    Result Next(XMem &samples);

private:
    Result DecodeNext(XMem &samples);

    std::unique_ptr<PacketSource> source_;
    std::unique_ptr<FrameDecoder> decoder_;
    FrameFormat format_;
    XMem packet_;
    XMem first_;   // samples of the first packet, until they are asked for
    int64_t packetFrames_ = 0;
    int64_t skip_ = 0;   // frames
};
