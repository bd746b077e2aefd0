/*
 * Writes audio as AIFF, or as AIFC if the samples are floats. Begin settles the output format and
 * writes provisional chunks, Encode converts and appends each block, and End puts the true number
 * of frames into the COMM chunk. ChooseOutput serves the conversion and both estimates, so that
 * they agree on the format.
 */
#include "formats/aiff/encoder.h"

#include "audio/speaker_layout.h"
#include "formats/aiff/byte_order.h"
#include "formats/aiff/channel_layout.h"
#include "formats/aiff/common_chunk.h"
#include "formats/aiff/layout.h"

namespace
{

XWaveFormat ChooseOutput(const XListElementValue &options, const XWaveFormat &source)
{
    XWaveFormat format = source.WithoutEmptyBytes();
    // An option that is absent leaves the value of the source.
    const auto set = [&](const wchar_t *option, auto setter) {
        if (!options.Value(option).IsEmpty())
            (format.*setter)(options.IntValue(option), true);
    };
    if (!options.Value(L"channels").IsEmpty())
        SetUsualChannels(format, static_cast<uint16_t>(options.IntValue(L"channels")));
    set(L"freq", &XWaveFormat::SetSamplesPerSec);
    set(L"bits", &XWaveFormat::SetBitsPerSample);
    // Follows the bits option, which can give a float source a size that floats do not support.
    // Such output becomes PCM.
    if (format.IsFloat() && !IsSupportedSampleBits(format->wBitsPerSample, true))
        format.SetFormatTag(FormatTag::PCM);
    return format;
}

}   // namespace

clEncoder_AIFF::clEncoder_AIFF() : clChunkEncoder(AIFFLayout) {}

const EncoderDescription &clEncoder_AIFF::Describe() const
{
    static constexpr EncoderDescription description = {.Extension = L".aiff", .IsLossless = true};
    return description;
}

bool clEncoder_AIFF::Begin(STQxEncoderFluid &conversion)
{
    XFile file;
    if (!file.Create(conversion.Destination))
        return Fail(L"Error failed to create output file.", "BeginConversion");
    if (!SetOutputFormat(ChooseOutput(options_, source_)))
        return Fail(L"Error failed to initialize sample rate converter.", "BeginConversion");
    const CommonChunk common(output_, 0);
    chunks_.FormType = common.IsAIFC() ? "AIFC" : "AIFF";
    // The COMM chunk must stay first, since End replaces the front one.
    chunks_.Chunks = {chunks_.Make("COMM", common.ToBytes())};
    if (XMem speakers = ChannelLayout::ToBytes(output_); !speakers.empty())
        chunks_.Chunks.push_back(chunks_.Make("CHAN", std::move(speakers)));
    // The sound chunk starts with an offset and a block size, both 0. They pass through
    // WriteAudio, so End subtracts them from the audio.
    const uint8_t prefix[8] = {};
    return BeginFile(std::move(file)) && WriteAudio(prefix, sizeof prefix);
}

bool clEncoder_AIFF::Encode(XAudioBlock &audio, STQxAudioBlock &)
{
    // The swap goes to a buffer of its own, so the caller's block stays unchanged.
    swapped_.resize(audio.Used);
    SwapSampleBytes(audio.Data(), swapped_.data(), audio.Used, output_->wBitsPerSample);
    return WriteAudio(swapped_.data(), audio.Used);
}

bool clEncoder_AIFF::End(STQxEncoderFluid &)
{
    if (!IsOpen())
        return false;
    chunks_.Chunks.front() =
        chunks_.Make("COMM", CommonChunk(output_, audioBytes_ - AIFFLayout.AudioPrefix).ToBytes());
    return FinishFile();
}

int64_t clEncoder_AIFF::EstimateFileSize(const XListElementValue &options, const STQxAudioInfo &info,
                                         int64_t milliseconds)
{
    // Counts audio only: 1000 ms of 16-bit stereo at 44100 Hz are 176400 bytes.
    return ChooseOutput(options, info)->nAvgBytesPerSec * milliseconds / 1000;
}

uint16_t clEncoder_AIFF::EncodedChannels(const XListElementValue &options, uint16_t channels) const
{
    // The rate and bits only complete the format; the channels alone are returned.
    return ChooseOutput(options, XWaveFormat(channels, 44100, 16))->nChannels;
}
