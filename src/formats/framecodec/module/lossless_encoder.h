/*
 * Turns interleaved integer samples into Apple Lossless packets, compressed by the codec library
 * or, where that is not possible, packed as they are.
 */
#pragma once

#include "formats/framecodec/module/codec_context.h"

class LosslessEncoder final : public FrameEncoder
{
public:
    explicit LosslessEncoder(const FrameFormat &format);

    bool Encode(const void *samples, size_t blocks, XMem &packet) override;
    XMem Configuration() const override;

private:
    void OpenLibrary();

    const FrameFormat format_;
    CodecPointer<AVCodecContext> context_;   // null for 32 bits, which the library can't compress
    CodecPointer<AVFrame> frame_;
    CodecPointer<AVPacket> packet_;
};
