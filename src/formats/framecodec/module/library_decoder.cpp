/*
 * Feeds packets to a decoder of the codec library and gathers its output as interleaved samples.
 * Decode sends one packet and then takes frames until none is left, and AppendFrame converts each
 * from one plane per channel. Format is read anew for every frame, because the context may learn
 * its values only while decoding.
 */
#include "formats/framecodec/module/library_decoder.h"

#include <cstring>
#include <limits>

LibraryDecoder::LibraryDecoder(AVCodecID codec, const XMem &configuration, const FrameFormat &format)
    : packet_(av_packet_alloc()), frame_(av_frame_alloc())
{
    const AVCodec *const library = avcodec_find_decoder(codec);
    context_.reset(avcodec_alloc_context3(library));
    if (!library || !context_ || !packet_ || !frame_)
        throw std::runtime_error("The codec library has no decoder for this.");
    SetConfiguration(*context_, configuration);
    if (codec == AV_CODEC_ID_APE)   // the library compares the checksums of frames only with these flags
        context_->err_recognition |= AV_EF_CRCCHECK | AV_EF_EXPLODE;
    context_->sample_rate = format.SampleRate;
    context_->bits_per_coded_sample = format.BitsPerSample;
    if (format.Channels > 0)
        av_channel_layout_default(&context_->ch_layout, format.Channels);
    // Without this flag the library discards the first packet of files that were encoded by FAAC.
    context_->flags2 |= AV_CODEC_FLAG2_SKIP_MANUAL;
    OpenCodec(*context_, library);
}

bool LibraryDecoder::Decode(std::span<const uint8_t> packet, XMem &samples)
{
    samples.clear();
    // The library stores sizes in an int. Only damaged files have such large packets.
    if (packet.size() > std::numeric_limits<int>::max() - AV_INPUT_BUFFER_PADDING_SIZE)
        return false;
    av_packet_unref(packet_.get());
    if (av_new_packet(packet_.get(), packet.size()) < 0)
        throw std::bad_alloc();
    std::ranges::copy(packet, packet_->data);
    int result = avcodec_send_packet(context_.get(), packet_.get());
    while (result >= 0 && (result = avcodec_receive_frame(context_.get(), frame_.get())) >= 0)
        AppendFrame(samples);
    // EAGAIN means that the decoder took the packet, has no more frames and waits for further
    // input. Any other error ends the loop too, and samples may then still hold the frames before
    // it.
    return result == AVERROR(EAGAIN);
}

FrameFormat LibraryDecoder::Format() const
{
    const AVSampleFormat type = av_get_packed_sample_fmt(context_->sample_fmt);
    // A 24-bit stream is also decoded to 32-bit values, so the size of the type would overstate
    // its precision.
    const int bits =
        type == AV_SAMPLE_FMT_S32 ? context_->bits_per_raw_sample : 8 * av_get_bytes_per_sample(type);
    return {context_->sample_rate, context_->ch_layout.nb_channels, bits, type == AV_SAMPLE_FMT_FLT};
}

// Copies the upper bytes of one channel's values to their positions in interleaved samples.
template <size_t Bytes>
static void InterleaveChannel(const uint8_t *from, size_t valueBytes, int count, uint8_t *to,
                              size_t blockBytes)
{
    // On a little-endian machine the low bytes come first: a 24-bit sample in a 4-byte value is
    // read from byte 1.
    from += valueBytes - Bytes;
    for (int i = 0; i < count; ++i)
        memcpy(to + i * blockBytes, from + i * valueBytes, Bytes);
}

void LibraryDecoder::AppendFrame(XMem &samples)
{
    lastBlocks_ = frame_->nb_samples;
    constexpr decltype(&InterleaveChannel<1>) interleave[] = {InterleaveChannel<1>, InterleaveChannel<2>,
                                                              InterleaveChannel<3>, InterleaveChannel<4>};
    // The call is virtual, so AACDecoder can state one channel for a frame of two, and then just
    // the first plane is copied.
    const FrameFormat format = Format();
    const size_t blockBytes = format.BlockBytes(), bytes = blockBytes / format.Channels;
    const size_t valueBytes = av_get_bytes_per_sample(context_->sample_fmt), old = samples.size();
    samples.resize(old + frame_->nb_samples * blockBytes);
    for (int channel = 0; channel < format.Channels; ++channel)
        interleave[bytes - 1](frame_->extended_data[channel], valueBytes, frame_->nb_samples,
                              &samples[old + channel * bytes], blockBytes);
}
