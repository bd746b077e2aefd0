#pragma once

#include "formats/framecodec/module/codec_context.h"

// Decodes packets with one of the decoders of the codec library.
class LibraryDecoder : public FrameDecoder
{
public:
    LibraryDecoder(AVCodecID codec, const XMem &configuration, const FrameFormat &format = {});

    bool Decode(std::span<const uint8_t> packet, XMem &samples) override;
    void Reset() override { avcodec_flush_buffers(context_.get()); }
    FrameFormat Format() const override;

protected:
    CodecPointer<AVCodecContext> context_;
    CodecPointer<AVPacket> packet_;
    CodecPointer<AVFrame> frame_;
    int lastBlocks_ = 0;   // length of the last decoded packet

private:
    void AppendFrame(XMem &samples);
};
