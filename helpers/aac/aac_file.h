/*
 * Declares an encoder that is ready for Add once it is constructed and that needs one final call
 * of Finish, after which it takes no more sound. Its FFmpeg objects are owned by smart pointers,
 * so they are also freed when the constructor throws.
 */
#pragma once

#include "aac_output.h"
#include "options.h"

#include <memory>

extern "C" {
#include <libavcodec/avcodec.h>
#include <libavformat/avformat.h>
}

// Encodes AAC-LC with FFmpeg's encoder.
class AACFile : public AACOutput
{
public:
    AACFile(const AACOptions &options, uint32_t channels, uint32_t sampleRate);

    void Add(const double *samples, size_t frames) override;
    GaplessInfo Finish() override;

private:
    void OpenEncoder(const AACOptions &options, uint32_t channels, uint32_t sampleRate);
    void AddLead(uint32_t channels);
    void Encode(const double *samples, size_t frames, int64_t position);
    void Encode(const AVFrame *frame);

    struct Deleter {
        void operator()(AVFormatContext *context) const
        {
            // After Finish, pb is already null and this does nothing. Otherwise it closes an
            // output that was given up.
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
    // Frames of the caller's audio only, without the noise of AddLead. This is also the position
    // of the next block.
    uint64_t frames_ = 0;
    uint64_t packets_ = 0;
};
