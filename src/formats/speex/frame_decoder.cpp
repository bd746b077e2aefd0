/*
 * Turns Speex packets into 16-bit samples with libspeex. The constructor checks the header packet
 * and sets up the library's decoder from it; Decode then expects the audio packets in order,
 * because state_ and stereo_ carry over from one to the next. Speex codes a single channel, and
 * for stereo a handler collects the in-band side information in stereo_, from which the second
 * channel is made.
 */
#include "formats/speex/frame_decoder.h"

#include <algorithm>
#include <stdexcept>
#include <string_view>

#include <speex/speex_callbacks.h>

static SpeexHeader ReadHeader(const ogg_packet &packet)
{
    // A packet that is too short or has another signature leaves the header zeroed, and the test
    // of the rate then rejects it.
    SpeexHeader header = {};
    // speex_packet_to_header is not used, since it writes to standard error, which the application reads as
    // errors of the worker.
    const std::string_view bytes(reinterpret_cast<const char *>(packet.packet),
                                 static_cast<size_t>(packet.bytes));
    if (bytes.size() >= sizeof header && bytes.starts_with("Speex   "))
        std::copy_n(packet.packet, sizeof header, reinterpret_cast<uint8_t *>(&header));
    // The mode's range must be tested before speex_lib_get_mode, whose result is dereferenced.
    if (header.rate <= 0 || header.rate > 1'000'000 || header.mode < 0 || header.mode >= SPEEX_NB_MODES ||
        header.speex_version_id > 1 ||
        header.mode_bitstream_version != speex_lib_get_mode(header.mode)->bitstream_version ||
        header.nb_channels < 1 || header.nb_channels > 2 || header.frames_per_packet < 0 ||
        header.frames_per_packet > 1000 || header.extra_headers < 0)
        throw std::runtime_error("Error reading speex file, is corrupt?");
    header.frames_per_packet = std::max(header.frames_per_packet, 1);
    return header;
}

// header_ is initialised first because state_ needs its mode. If ReadHeader throws, the library
// has not allocated anything yet.
SpeexFrameDecoder::SpeexFrameDecoder(const ogg_packet &header)
    : header_(ReadHeader(header)), state_(speex_decoder_init(speex_lib_get_mode(header_.mode))),
      stereo_(speex_stereo_state_init())
{
    int enhances = 1;
    speex_bits_init(&bits_);
    speex_decoder_ctl(state_, SPEEX_SET_ENH, &enhances);
    speex_decoder_ctl(state_, SPEEX_GET_FRAME_SIZE, &frameSize_);
    speex_decoder_ctl(state_, SPEEX_SET_SAMPLING_RATE, &header_.rate);
    SpeexCallback stereo = {SPEEX_INBAND_STEREO, speex_std_stereo_request_handler, stereo_, nullptr, 0};
    if (header_.nb_channels == 2)
        speex_decoder_ctl(state_, SPEEX_SET_HANDLER, &stereo);
}

SpeexFrameDecoder::~SpeexFrameDecoder()
{
    speex_bits_destroy(&bits_);
    speex_stereo_state_destroy(stereo_);
    speex_decoder_destroy(state_);
}

int SpeexFrameDecoder::Lookahead() const
{
    int samples = 0;
    speex_decoder_ctl(state_, SPEEX_GET_LOOKAHEAD, &samples);
    return samples;
}

bool SpeexFrameDecoder::Decode(const ogg_packet &packet, std::vector<int16_t> &samples)
{
    constexpr int endOfStream = -1;
    // Has room for both channels, as speex_decode_stereo_int spreads the single decoded channel
    // over the buffer in place: 320 samples become 640.
    std::vector<int16_t> frame(static_cast<size_t>(frameSize_ * header_.nb_channels));
    speex_bits_read_from(&bits_, reinterpret_cast<char *>(packet.packet), static_cast<int>(packet.bytes));
    for (int i = 0; i < header_.frames_per_packet; ++i) {
        const int result = speex_decode_int(state_, &bits_, frame.data());
        // A terminator before the last frame is a regular end, while other errors or reading past
        // the packet's end mean damage. Frames decoded before that stay in samples.
        if (result != 0 || speex_bits_remaining(&bits_) < 0)
            return result == endOfStream;
        if (header_.nb_channels == 2)
            speex_decode_stereo_int(frame.data(), frameSize_, stereo_);
        samples.insert(samples.end(), frame.begin(), frame.end());
    }
    return true;
}
