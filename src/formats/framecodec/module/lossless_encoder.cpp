/*
 * Encodes interleaved integer samples as Apple Lossless, one packet per call. The constructor
 * opens the library's encoder unless the samples have 32 bits. Encode splits the channels into the
 * planes of one reused frame and copies the resulting packet out; where the library can't be used,
 * PackUncompressed makes the packet instead. Configuration describes the stream for a decoder and
 * needs only the format.
 */
#include "formats/framecodec/module/lossless_encoder.h"

#include "core/byte_order.h"
#include "formats/framecodec/module/lossless_packet.h"

#include <cstring>

LosslessEncoder::LosslessEncoder(const FrameFormat &format) : format_(format)
{
    if (format.Channels < 1 || format.Channels > 8 || format.IsFloat)
        throw std::runtime_error("Apple Lossless has no such format.");
    if (format.BitsPerSample < 32)
        OpenLibrary();
}

void LosslessEncoder::OpenLibrary()
{
    const AVCodec *const library = avcodec_find_encoder(AV_CODEC_ID_ALAC);
    context_.reset(avcodec_alloc_context3(library));
    frame_.reset(av_frame_alloc());
    packet_.reset(av_packet_alloc());
    if (!library || !context_ || !frame_ || !packet_)
        throw std::runtime_error("The codec library has no Apple Lossless encoder.");
    context_->sample_rate = format_.SampleRate;
    context_->sample_fmt = format_.BitsPerSample == 16 ? AV_SAMPLE_FMT_S16P : AV_SAMPLE_FMT_S32P;
    context_->bits_per_raw_sample = format_.BitsPerSample;
    // The encoder supports one layout for each number of channels.
    const AVChannelLayout *layout = library->ch_layouts;
    // The list ends with an entry of 0 channels.
    while (layout->nb_channels && layout->nb_channels != format_.Channels)
        ++layout;
    av_channel_layout_copy(&context_->ch_layout, layout);
    OpenCodec(*context_, library);

    // The buffer is allocated once for a full packet, and av_frame_get_buffer needs the format,
    // length and layout to be set before.
    frame_->format = context_->sample_fmt;
    frame_->nb_samples = BlocksPerPacket;
    av_channel_layout_copy(&frame_->ch_layout, layout);
    if (av_frame_get_buffer(frame_.get(), 0) < 0)
        throw std::bad_alloc();
}

// Copies one channel of interleaved samples to the upper bytes of the library's values.
template <size_t Bytes>
static void ExtractChannel(const uint8_t *from, size_t blockBytes, size_t count, uint8_t *to)
{
    constexpr size_t valueBytes = Bytes == 2 ? 2 : 4;
    for (size_t i = 0; i < count; ++i) {
        uint8_t value[valueBytes] = {};
        // The sample goes to the upper bytes on a little-endian machine, so the 24-bit value
        // 0x123456 becomes 0x12345600.
        memcpy(value + valueBytes - Bytes, from + i * blockBytes, Bytes);
        memcpy(to + i * valueBytes, value, valueBytes);
    }
}

bool LosslessEncoder::Encode(const void *samples, size_t blocks, XMem &packet)
{
    // With several channels, the library's buffer is too small for a few blocks, and it would end the
    // program.
    constexpr size_t minBlocks = 16;
    if (!context_ || (format_.Channels > 2 && blocks < minBlocks)) {
        packet = PackUncompressed(format_, samples, blocks);
        return true;
    }
    // The library may still hold a reference to the buffer of the previous call, which must not be
    // overwritten.
    if (av_frame_make_writable(frame_.get()) < 0)
        throw std::bad_alloc();
    const size_t blockBytes = format_.BlockBytes(), bytes = blockBytes / format_.Channels;
    // The planes have room for BlocksPerPacket values, so blocks must not exceed that. For 16-bit
    // stereo, channel 1 starts 2 bytes in and advances by 4.
    for (int channel = 0; channel < format_.Channels; ++channel)
        (bytes == 2 ? ExtractChannel<2>
                    : ExtractChannel<3>)(static_cast<const uint8_t *>(samples) + channel * bytes, blockBytes,
                                         blocks, frame_->extended_data[channel]);
    frame_->nb_samples = blocks;
    if (avcodec_send_frame(context_.get(), frame_.get()) < 0 ||
        avcodec_receive_packet(context_.get(), packet_.get()) < 0)
        return false;
    // The next call reuses packet_, so its data must be copied.
    packet.assign(packet_->data, packet_->data + packet_->size);
    return true;
}

// Writes 24 bytes for one or two channels, whose first field LosslessDecoder reads back as the
// packet length in blocks. More channels add a box with their layout.
XMem LosslessEncoder::Configuration() const
{
    XMem bytes;
    AppendBigEndian(bytes, BlocksPerPacket);
    AppendBigEndian(bytes, 0, 1);
    constexpr int historyMultiplier = 40, initialHistory = 10, riceLimit = 14;
    for (const int value :
         {format_.BitsPerSample, historyMultiplier, initialHistory, riceLimit, format_.Channels})
        AppendBigEndian(bytes, value, 1);
    AppendBigEndian(bytes, 255, 2);   // maximal run, which decoders ignore
    AppendBigEndian(bytes, 0);        // size of the largest packet: unknown
    AppendBigEndian(bytes, 0);        // bit rate: unknown
    AppendBigEndian(bytes, format_.SampleRate);
    if (format_.Channels <= 2)
        return bytes;

    // The layouts of 3 to 8 channels, by their numbers in the format's channel layout tags.
    constexpr uint32_t layouts[] = {113, 116, 120, 124, 142, 127};
    AppendBigEndian(bytes, 24);
    for (const char letter : {'c', 'h', 'a', 'n'})
        bytes.push_back(letter);
    AppendBigEndian(bytes, 0);
    // For 6 channels, layouts[3] is 124, so the tag becomes 0x7C0006.
    AppendBigEndian(bytes, layouts[format_.Channels - 3] << 16 | format_.Channels);
    AppendBigEndian(bytes, 0);
    AppendBigEndian(bytes, 0);
    return bytes;
}
