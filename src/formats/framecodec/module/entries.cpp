/*
 * Creates the decoder or encoder for a requested format, after silencing the codec library's log.
 * The objects come from new, so the caller owns them, and their constructors may throw.
 */
#include "formats/framecodec/module/entries.h"

#include "formats/framecodec/module/aac_decoder.h"
#include "formats/framecodec/module/lossless_decoder.h"
#include "formats/framecodec/module/lossless_encoder.h"

FrameDecoder *MakeFrameDecoder(FrameCodec codec, const XMem &configuration, const FrameFormat &format)
{
    av_log_set_level(AV_LOG_QUIET);   // the callers report damage themselves
    switch (codec) {
    case FrameCodec::AAC:
        return new AACDecoder(configuration);
    case FrameCodec::AppleLossless:
        return new LosslessDecoder(configuration);
    case FrameCodec::MonkeysAudio:
        return new LibraryDecoder(AV_CODEC_ID_APE, configuration, format);
    }
    // A codec without a case above yields null.
    return nullptr;
}

FrameEncoder *MakeFrameEncoder(const FrameFormat &format)
{
    av_log_set_level(AV_LOG_QUIET);
    return new LosslessEncoder(format);
}
