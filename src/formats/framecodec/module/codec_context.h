/*
 * Gives the codec library's objects owning pointers and prepares a context in the order the
 * library needs: the configuration is set first, then the codec is opened. A failure of either
 * step leaves as an exception.
 */
#pragma once

#include "formats/framecodec/frame_codec.h"

#include <algorithm>
#include <stdexcept>

extern "C" {
#include <libavcodec/avcodec.h>
}

// Frees objects of the codec library.
struct CodecDeleter {
    void operator()(AVCodecContext *context) const { avcodec_free_context(&context); }
    void operator()(AVFrame *frame) const { av_frame_free(&frame); }
    void operator()(AVPacket *packet) const { av_packet_free(&packet); }
};
template <class Object>
using CodecPointer = std::unique_ptr<Object, CodecDeleter>;

// The library may read beyond the end of its configuration, which therefore needs padding.
inline void SetConfiguration(AVCodecContext &context, const XMem &configuration)
{
    context.extradata_size = configuration.size();
    // The library's own allocator is needed here, since avcodec_free_context releases this buffer
    // together with the context. The padding is zeroed as well.
    context.extradata =
        static_cast<uint8_t *>(av_mallocz(configuration.size() + AV_INPUT_BUFFER_PADDING_SIZE));
    if (!context.extradata)
        throw std::bad_alloc();
    std::ranges::copy(configuration, context.extradata);
}

inline void OpenCodec(AVCodecContext &context, const AVCodec *codec)
{
    const int error = avcodec_open2(&context, codec, nullptr);
    if (error < 0) {
        char text[AV_ERROR_MAX_STRING_SIZE];
        throw std::runtime_error(av_make_error_string(text, sizeof text, error));
    }
}
