/*
 * Encodes interleaved samples with FFmpeg and writes them to an M4A file or, for a stream, to an
 * ADTS file. The constructor opens the encoder and the output and sends a block of noise ahead.
 * Each block from the caller is then split into channels, passed to the encoder and followed by
 * the writing of all packets that are ready. Finish drains the encoder, completes the file and
 * calculates from the counted frames and packets where the audio begins and ends. Failures of the
 * library become exceptions.
 */
#include "aac_file.h"

#include "audio/wave_format.h"

#include <algorithm>
#include <random>
#include <stdexcept>
#include <vector>

extern "C" {
#include <libavutil/opt.h>
}

// FFmpeg reports failure with negative numbers. Some functions return positive ones on success, so
// a comparison with zero alone would be wrong.
static void Check(int result, const char *what)
{
    if (result >= 0)
        return;
    char reason[AV_ERROR_MAX_STRING_SIZE];
    throw std::runtime_error(std::string(what) + ": " + av_make_error_string(reason, sizeof reason, result));
}

AACFile::AACFile(const AACOptions &options, uint32_t channels, uint32_t sampleRate)
    : frame_(av_frame_alloc()), packet_(av_packet_alloc())
{
    const std::string url = "file:" + options.Output;   // otherwise a colon could mark a protocol
    AVFormatContext *file = nullptr;
    Check(avformat_alloc_output_context2(&file, nullptr, options.IsStream() ? "adts" : "ipod", url.c_str()),
          "No format");
    // Ownership passes on at once, so that the context is freed if a later step of the constructor
    // throws.
    file_.reset(file);
    // The order matters from here on: the encoder needs the flags of the file format, the stream
    // needs the parameters of the opened encoder, and the header must be written before AddLead
    // can produce a packet.
    OpenEncoder(options, channels, sampleRate);

    AVStream *const stream = avformat_new_stream(file, nullptr);
    if (!stream || !frame_ || !packet_)
        throw std::bad_alloc();
    Check(avcodec_parameters_from_context(stream->codecpar, encoder_.get()), "No stream");
    stream->time_base = encoder_->time_base;
    Check(avio_open(&file->pb, url.c_str(), AVIO_FLAG_WRITE), options.Output.c_str());
    Check(avformat_write_header(file, nullptr), options.Output.c_str());
    AddLead(channels);
}

void AACFile::OpenEncoder(const AACOptions &options, uint32_t channels, uint32_t sampleRate)
{
    const AVCodec *const codec = avcodec_find_encoder(AV_CODEC_ID_AAC);
    encoder_.reset(avcodec_alloc_context3(codec));
    if (!codec || !encoder_)
        throw std::runtime_error("The codec library has no AAC encoder.");
    encoder_->sample_fmt = AV_SAMPLE_FMT_FLTP;
    encoder_->sample_rate = static_cast<int>(sampleRate);
    // With this time base, time stamps are simply counts of frames.
    encoder_->time_base = {1, encoder_->sample_rate};
    // The library uses the same channel masks as WAV files.
    Check(av_channel_layout_from_mask(&encoder_->ch_layout, DefaultChannelMask(channels)),
          "No such channels");
    encoder_->bit_rate = options.BitRateFor(channels);
    encoder_->cutoff = static_cast<int>(options.Bandwidth);
    // Such formats, M4A among them, store the decoder's configuration once in the header instead
    // of in the packets. The flag must be set before the encoder is opened.
    if (file_->oformat->flags & AVFMT_GLOBALHEADER)
        encoder_->flags |= AV_CODEC_FLAG_GLOBAL_HEADER;
    av_opt_set(encoder_->priv_data, "aac_coder", options.IsThorough ? "twoloop" : "fast", 0);
    Check(avcodec_open2(encoder_.get(), codec, nullptr), "The encoder can't be used");
}

// The encoder distorts its first packet, and after complete silence it chooses a worse quality for the rest.
// So it first gets some inaudible noise, which players skip like the rest of its delay.
void AACFile::AddLead(uint32_t channels)
{
    // Relative to full scale, this is about -74 dB.
    constexpr double loudest = 2e-4;
    std::minstd_rand generator;   // always makes the same noise
    std::uniform_real_distribution<double> noise(-loudest, loudest);
    std::vector<double> samples(FramesPerPacket * channels);
    std::ranges::generate(samples, [&] { return noise(generator); });
    // The noise ends where the audio begins, at position 0. It doesn't go through Add, so frames_
    // doesn't count it.
    Encode(samples.data(), FramesPerPacket, -static_cast<int64_t>(FramesPerPacket));
}

void AACFile::Add(const double *samples, size_t frames)
{
    Encode(samples, frames, static_cast<int64_t>(frames_));
    frames_ += frames;
}

void AACFile::Encode(const double *samples, size_t frames, int64_t position)
{
    const int channels = encoder_->ch_layout.nb_channels;
    // Releases the last block. The encoder may still hold a reference to its memory, so each block
    // gets a new buffer.
    av_frame_unref(frame_.get());
    frame_->format = encoder_->sample_fmt;
    frame_->ch_layout = encoder_->ch_layout;
    frame_->nb_samples = static_cast<int>(frames);
    frame_->pts = position;
    Check(av_frame_get_buffer(frame_.get(), 0), "No memory");
    for (int channel = 0; channel < channels; ++channel) {
        auto *const out = reinterpret_cast<float *>(frame_->extended_data[channel]);
        for (size_t i = 0; i < frames; ++i)
            out[i] = static_cast<float>(samples[i * channels + channel]);
    }
    Encode(frame_.get());
}

// Without a frame, the encoder returns all remaining packets.
void AACFile::Encode(const AVFrame *frame)
{
    Check(avcodec_send_frame(encoder_.get(), frame), "The encoder refused the sound");
    int result;
    while ((result = avcodec_receive_packet(encoder_.get(), packet_.get())) >= 0) {
        ++packets_;
        // The muxer may choose another time base for the stream when it writes the header, so the
        // time stamps are converted.
        av_packet_rescale_ts(packet_.get(), encoder_->time_base, file_->streams[0]->time_base);
        Check(av_write_frame(file_.get(), packet_.get()), "The output can't be written");
        av_packet_unref(packet_.get());
    }
    // EAGAIN means that the encoder wants more input, and EOF that it is empty after the last
    // call. Both are normal ends of the loop.
    if (result != AVERROR(EAGAIN) && result != AVERROR_EOF)
        Check(result, "The encoder failed");
}

GaplessInfo AACFile::Finish()
{
    if (frames_ == 0)
        throw std::runtime_error("The input has no sound.");
    Encode(nullptr);
    Check(av_write_trailer(file_.get()), "The output can't be written");
    // Closing writes what is still in the buffer, so it can fail as well, for example on a full
    // disk.
    Check(avio_closep(&file_->pb), "The output can't be written");
    // The noise counts as delay, since players have to skip it, too. If the encoder adds 1,024
    // frames itself, the delay is 2,048. With 3,000 frames of audio and five packets, the padding
    // is 5 * 1,024 - 2,048 - 3,000 = 72.
    const uint64_t delay = encoder_->initial_padding + FramesPerPacket;
    return {delay, frames_, packets_ * FramesPerPacket - delay - frames_};
}
