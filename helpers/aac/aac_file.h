#pragma once

#include "options.h"

#include <memory>

extern "C" {
#include <libavcodec/avcodec.h>
#include <libavformat/avformat.h>
}

// The parts of an AAC stream, in frames: the encoder's delay, then the audio, then padding.
struct GaplessInfo {
    uint64_t Delay = 0;
    uint64_t Audio = 0;
    uint64_t Padding = 0;
};

// Encodes audio to an AAC file. All functions throw std::runtime_error on failure.
class AACFile
{
public:
    AACFile(const AACOptions &options, uint32_t channels, uint32_t sampleRate);

    static constexpr size_t FramesPerPacket = 1024;
    // Adds FramesPerPacket interleaved frames; only the last call may add fewer.
    void Add(const double *samples, size_t frames);
    GaplessInfo Finish();

private:
    void OpenEncoder(const AACOptions &options, uint32_t channels, uint32_t sampleRate);
    void Encode(const AVFrame *frame);

    struct Deleter {
        void operator()(AVFormatContext *context) const
        {
            avio_closep(&context->pb);
            avformat_free_context(context);
        }
        void operator()(AVCodecContext *context) const { avcodec_free_context(&context); }
        void operator()(AVFrame *frame) const { av_frame_free(&frame); }
        void operator()(AVPacket *packet) const { av_packet_free(&packet); }
    };
    std::unique_ptr<AVFormatContext, Deleter> file_;
    std::unique_ptr<AVCodecContext, Deleter> encoder_;
    std::unique_ptr<AVFrame, Deleter> frame_;
    std::unique_ptr<AVPacket, Deleter> packet_;
    uint64_t frames_ = 0;
    uint64_t packets_ = 0;
};
