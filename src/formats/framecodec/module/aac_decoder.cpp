#include "formats/framecodec/module/aac_decoder.h"

// Reads the channel count of an AudioSpecificConfig. It follows 5 bits of object type and 4 bits of sample
// rate, which both have a longer form.
static int ChannelsOfConfiguration(const XMem &bytes)
{
    uint64_t bits = 0;
    for (size_t i = 0; i < 8; ++i)
        bits = bits << 8 | (i < bytes.size() ? bytes[i] : 0);
    const auto take = [&](int count) {
        const uint64_t value = bits >> (64 - count);
        bits <<= count;
        return value;
    };
    if (take(5) == 31)
        take(6);
    if (take(4) == 15)
        take(24);
    return take(4);
}

static int ChannelsOfADTSHeader(std::span<const uint8_t> packet)
{
    return packet.size() < 4 ? 0 : (packet[2] & 1) << 2 | packet[3] >> 6;
}

AACDecoder::AACDecoder(const XMem &configuration)
    : LibraryDecoder(AV_CODEC_ID_AAC, configuration), hasHeaders_(configuration.empty()),
      signalledType_(hasHeaders_ ? 0 : configuration[0] >> 3),
      coreChannels_(ChannelsOfConfiguration(configuration))
{
}

bool AACDecoder::Decode(std::span<const uint8_t> packet, XMem &samples)
{
    if (hasHeaders_ && coreChannels_ == 0)
        coreChannels_ = ChannelsOfADTSHeader(packet);
    if (!LibraryDecoder::Decode(packet, samples))
        return false;
    // The number of channels must not change within a stream, so that of the first packet is kept.
    isMono_ = isMono_.value_or(Format().Channels == 1);
    hasSBR_ = lastBlocks_ > 1024;
    return true;
}

// The library returns two channels for every mono stream that could contain parametric stereo.
FrameFormat AACDecoder::Format() const
{
    FrameFormat format = LibraryDecoder::Format();
    if (isMono_.value_or(coreChannels_ == 1 && !HasPS()))
        format.Channels = 1;
    return format;
}

AACKind AACDecoder::Kind() const
{
    constexpr int delayOfSBR = 962;
    const int profile = context_->profile;
    const bool isExtended = profile == FF_PROFILE_AAC_HE || HasPS();
    constexpr int lowComplexity = 2, highEfficiency = 5, parametricStereo = 29;
    const bool isExplicit = signalledType_ == highEfficiency || signalledType_ == parametricStereo;
    const AVChannelLayout &layout = context_->ch_layout;
    return {isExplicit   ? signalledType_
            : isExtended ? lowComplexity
                         : profile + 1,
            hasSBR_, HasPS(), hasSBR_ ? delayOfSBR : 0,
            layout.order == AV_CHANNEL_ORDER_NATIVE ? static_cast<uint32_t>(layout.u.mask) : 0};
}
