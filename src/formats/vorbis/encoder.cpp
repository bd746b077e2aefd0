/*
 * Encodes audio to Ogg Vorbis files with libvorbis. Begin picks the input format, sets up info_
 * from the options and writes the three header packets, with room for tags in the second. Encode
 * then feeds float samples to the library, and EncodeBuffered moves the finished packets through
 * stream_ into file_. End marks the end of the audio, writes the remaining pages and frees the
 * library's state, which Begin also clears before a new conversion.
 */
#include "formats/vorbis/encoder.h"

#include "audio/vorbis_bit_rates.h"
#include "core/random.h"
#include "formats/ogg/channel_order.h"
#include "tags/vorbis/mapping.h"

#include <algorithm>
#include <cmath>

#include <vorbis/vorbisenc.h>

const EncoderDescription &clEncoder_Vorbis::Describe() const
{
    static constexpr EncoderDescription description = {.Extension = L".ogg"};
    return description;
}

// "Xiph.Org libVorbis 1.3.7"
XStr clEncoder_Vorbis::ComponentVersion() const
{
    const XStr text = XStr::FromUTF8(vorbis_version_string());
    return L"libvorbis" + text.Mid(text.ReverseFindChar(L' '));
}

// The encoder keeps the source's channels and sample rate unless the options "downmix" and "resample" change
// them.
static XWaveFormat ChooseInput(const XListElementValue &options, const XWaveFormat &source)
{
    // A rate of 0 keeps the source's. For "downmix", the value 2 gives stereo and other values
    // give mono.
    const int32_t rate = options.IntValue(L"resample");
    XWaveFormat format(source->nChannels, rate ? rate : source->nSamplesPerSec, 32);
    if (options.Contains(L"downmix"))
        format.SetChannels(options.IntValue(L"downmix") == 2 ? 2 : 1);
    // The samples must be 32-bit floats, because Encode reads them as such and the library takes
    // no other type.
    format.SetFormatTag(FormatTag::Float);
    return format;
}

uint16_t clEncoder_Vorbis::EncodedChannels(const XListElementValue &options, uint16_t channels) const
{
    // The rate and the sample size are arbitrary here, as the result depends on the channels
    // alone.
    return ChooseInput(options, XWaveFormat(channels, 44100, 16))->nChannels;
}

bool clEncoder_Vorbis::Begin(STQxEncoderFluid &conversion)
{
    Clear();
    const XWaveFormat input = ChooseInput(options_, source_);
    if (!file_.Create(conversion.Destination))
        return Fail(L"Error unable to open File '" + conversion.Destination + L"' for writing.",
                    "BeginConversion");
    if (!SetOutputFormat(input))
        return Fail(L"Ogg Encoder: Error Converting from '" + source_.ToText() + L"' to '" + input.ToText() +
                        L"'",
                    "BeginConversion");
    if (!SetSpeakers(DefaultChannelMask(input->nChannels)))
        return false;
    StdReportDebug(L"Ogg Encoder: Internal from '" + source_.ToText() + L"' to '" + input.ToText() + L"'",
                   report_);
    vorbis_info_init(&info_);
    // SetQuality needs output_, which SetOutputFormat has set, and WriteHeaders needs the finished
    // info_.
    return SetQuality() && WriteHeaders(conversion.TagData);
}

bool clEncoder_Vorbis::SetQuality()
{
    const long channels = output_->nChannels, rate = output_->nSamplesPerSec;
    // Without "b" the quality "q" controls a variable bit rate, with 0.4 as the default.
    if (!options_.Contains(L"b")) {
        const XStr quality = options_.Value(L"q");
        return vorbis_encode_init_vbr(&info_, channels, rate,
                                      quality.IsEmpty() ? 0.4f : static_cast<float>(ParseDouble(quality))) ==
                   0 ||
               Fail(L"Error initializing Ogg Vorbis VBR: vorbis_encode_init_vbr", "BeginConversion");
    }
    const bool isSet = SetBitRate(options_.IntValue(L"b"));
    // SetBitRate sets the library up for 44100 Hz, so the real rate is entered afterwards. This
    // must happen before WriteHeaders, which stores it in the first header.
    info_.rate = rate;
    return isSet || Fail(L"Error initializing Ogg Vorbis ABR: vorbis_encode_init", "BeginConversion");
}

// The library supports different bit rates for each number of channels. Chooses the nearest supported one.
bool clEncoder_Vorbis::SetBitRate(int kilobits)
{
    constexpr int maxRate = 4096;
    const bool isConstant = options_.Contains(L"managed");
    // Starts from a cleared info_ for each try, so that nothing of a refused rate remains. A
    // successful try leaves info_ ready for vorbis_encode_setup_init. With "managed", the average
    // is also the upper and lower limit; otherwise -1 leaves the limits open.
    const auto isPossible = [&](int rate) {
        constexpr long sampleRate = 44100;   // at other sample rates the library supports fewer bit rates
        const long average = rate * 1000L, limit = isConstant ? average : -1;
        vorbis_info_clear(&info_);
        vorbis_info_init(&info_);
        return rate > 0 && vorbis_encode_setup_managed(&info_, output_->nChannels, sampleRate, limit, average,
                                                       limit) == 0;
    };
    // Goes outwards from the wanted rate: for 300 it tries 300, 299, 301, 298, 302 and so on, so
    // the lower of two equally near rates wins. A wanted rate of 0 or less fails at once.
    for (int distance = 0; kilobits > 0 && distance < maxRate; ++distance)
        for (const int rate : {kilobits - distance, kilobits + distance}) {
            if (!isPossible(rate))
                continue;
            if (distance)
                StdReportInfo(
                    XStr::Printf(L"Ogg Vorbis has no %d kbit/s for %d channels, %d kbit/s are used.",
                                 kilobits, output_->nChannels, rate),
                    report_);
            return vorbis_encode_setup_init(&info_) == 0;
        }
    return false;
}

// Returns the size of the comments that the worker will write, and some reserve, so that it need not move the
// audio.
static size_t PaddingForTags(const XMem &tagData)
{
    constexpr size_t reserve = 1024;
    NTag tags;
    tags.FromRaw(tagData);
    VorbisComments comments;
    TagToVorbisComments(tags, OggVorbisComments, comments);
    XMem bytes;
    comments.AppendTo(bytes);
    // 300 bytes of comments give 1324 bytes of padding.
    return bytes.size() + reserve;
}

bool clEncoder_Vorbis::WriteHeaders(const XMem &tagData)
{
    vorbis_comment noComments;
    vorbis_comment_init(&noComments);
    ogg_packet packets[3];
    const bool isReady =
        vorbis_analysis_init(&analysis_, &info_) == 0 && vorbis_block_init(&analysis_, &block_) == 0 &&
        ogg_stream_init(&stream_, static_cast<int>(XRandom::Next())) == 0 &&
        vorbis_analysis_headerout(&analysis_, &noComments, &packets[0], &packets[1], &packets[2]) == 0;
    // Done before the result is looked at, so that it is also freed on failure.
    vorbis_comment_clear(&noComments);
    if (!isReady)
        return Fail(L"Error allocating memory.", "BeginConversion");

    // The packet's memory belongs to the library, so it is copied before it grows. Decoders ignore
    // what follows the comments in the packet. The copy has to live until ogg_stream_packetin,
    // which makes its own.
    XMem comments(packets[1].packet, packets[1].packet + packets[1].bytes);
    comments.resize(comments.size() + PaddingForTags(tagData));
    packets[1].packet = comments.data();
    packets[1].bytes = std::ssize(comments);
    for (ogg_packet &packet : packets)
        ogg_stream_packetin(&stream_, &packet);
    return WritePages(ogg_stream_flush);   // audio must begin on a new page
}

// Writes the pages that takePage returns: ogg_stream_pageout for full pages, ogg_stream_flush for all.
bool clEncoder_Vorbis::WritePages(int (*takePage)(ogg_stream_state *, ogg_page *))
{
    // Ends when takePage returns 0, which means that there is no page to take. A page points into
    // stream_ and has to be written before the next call.
    for (ogg_page page; takePage(&stream_, &page);)
        if (!file_.Write(page.header, static_cast<size_t>(page.header_len)) ||
            !file_.Write(page.body, static_cast<size_t>(page.body_len)))
            return Fail(L"Error writing to file '" + file_.Path() + L"', disk full?", "EncodeBlock");
    return true;
}

// Splits the block into parts of at most 1024 frames, so 2500 frames are passed on as 1024, 1024
// and 452. No part is empty, which matters because 0 frames would end the stream.
bool clEncoder_Vorbis::Encode(XAudioBlock &audio, STQxAudioBlock &)
{
    constexpr uint32_t maxFrames = 1024;
    const size_t channels = output_->nChannels;
    const auto *samples = reinterpret_cast<const float *>(audio.Data());
    for (uint32_t left = audio.Frames(); left > 0;) {
        const uint32_t frames = std::min(left, maxFrames);
        float **const planes = vorbis_analysis_buffer(&analysis_, static_cast<int>(frames));
        for (size_t channel = 0; channel < channels; ++channel) {
            // Vorbis has its own channel order, so a channel of the source can belong in another
            // plane. The samples are interleaved: in stereo, frame 3 of channel 1 is samples[7].
            float *const plane = planes[OggChannel(channels, channel)];
            for (size_t frame = 0; frame < frames; ++frame)
                plane[frame] = samples[frame * channels + channel];
        }
        if (!EncodeBuffered(frames))
            return false;
        samples += frames * channels;
        left -= frames;
        hasAudio_ = true;
    }
    return true;
}

// A call with 0 frames marks the end of the audio.
bool clEncoder_Vorbis::EncodeBuffered(uint32_t frames)
{
    bool isEncoded = vorbis_analysis_wrote(&analysis_, static_cast<int>(frames)) == 0;
    while (isEncoded && vorbis_analysis_blockout(&analysis_, &block_) == 1) {
        // vorbis_analysis gets no packet because the library's bit rate management collects the
        // blocks and returns the packets, possibly later.
        isEncoded = vorbis_analysis(&block_, nullptr) == 0 && vorbis_bitrate_addblock(&block_) == 0;
        for (ogg_packet packet; isEncoded && vorbis_bitrate_flushpacket(&analysis_, &packet);)
            isEncoded = ogg_stream_packetin(&stream_, &packet) == 0;
        // Takes full pages; the rest stays in stream_ until more audio comes or End flushes it.
        if (!WritePages(ogg_stream_pageout))
            return false;
    }
    return isEncoded || Fail(L"Error converting audio data.", "EncodeBlock");
}

bool clEncoder_Vorbis::End(STQxEncoderFluid &conversion)
{
    // The end is not encoded after an error or without audio. The latter includes a Begin that
    // failed, after which analysis_ may not be set up. It has to happen before Clear, which
    // discards stream_.
    const bool isComplete =
        conversion.Error || !hasAudio_ || (EncodeBuffered(0) && WritePages(ogg_stream_flush));
    Clear();
    // The file is closed in any case, but after an earlier error a failure to close is not
    // reported as well.
    if (!file_.Close() && !conversion.Error)
        return Fail(L"Error writing to file '" + file_.Path() + L"', disk full?", "EndConversion");
    return isComplete;
}

void clEncoder_Vorbis::Clear()
{
    // info_ comes last, since vorbis_dsp_clear still uses the setup that it holds.
    ogg_stream_clear(&stream_);
    vorbis_block_clear(&block_);
    vorbis_dsp_clear(&analysis_);
    vorbis_info_clear(&info_);
    hasAudio_ = false;
}

int64_t clEncoder_Vorbis::EstimateFileSize(const XListElementValue &options, const STQxAudioInfo &,
                                           int64_t milliseconds)
{
    int64_t rate = options.IntValue(L"b");
    if (!options.Contains(L"b")) {
        const XStr text = options.Value(L"q");
        // The table has one entry per 0.025 of quality, starting at -0.1: the default 0.4 gives
        // 0.5 / 0.025 = 20. A quality between two entries, such as 0.41 with 20.4, counts as
        // unknown and makes the estimate 0. The tolerance absorbs rounding errors of the division.
        const double step = ((text.IsEmpty() ? 0.4 : ParseDouble(text)) + 0.1) / 0.025;
        const bool isKnown =
            step > -0.5 && step < std::size(VorbisBitRates) - 0.5 && std::abs(step - std::round(step)) < 1e-6;
        rate = isKnown ? VorbisBitRates[std::lround(step)] : 0;
    } else if (rate == 0) {
        rate = 128;
    }
    // 1 kbit/s is 125 bytes per second: 128 kbit/s for 60000 ms give 960000 bytes.
    return rate * 125 * milliseconds / 1000;
}
