#include "formats/mp3/frame_header.h"

namespace
{

constexpr uint16_t BitRates[][15] = {
    {0, 32, 64, 96, 128, 160, 192, 224, 256, 288, 320, 352, 384, 416, 448},   // MPEG 1, layer I
    {0, 32, 48, 56, 64, 80, 96, 112, 128, 160, 192, 224, 256, 320, 384},      // layer II
    {0, 32, 40, 48, 56, 64, 80, 96, 112, 128, 160, 192, 224, 256, 320},       // layer III
    {0, 32, 48, 56, 64, 80, 96, 112, 128, 144, 160, 176, 192, 224, 256},      // MPEG 2 and 2.5, layer I
    {0, 8, 16, 24, 32, 40, 48, 56, 64, 80, 96, 112, 128, 144, 160},           // layers II and III
};

bool HasSync(std::span<const uint8_t> bytes)
{
    return bytes.size() >= 4 && bytes[0] == 0xFF && bytes[1] >= 0xE0 && (bytes[1] >> 3 & 3) != 1 &&
           (bytes[1] >> 1 & 3) != 0 && bytes[2] >> 4 != 15 && (bytes[2] >> 2 & 3) != 3;
}

}   // namespace

bool MPEGFrameHeader::Read(std::span<const uint8_t> bytes, uint32_t likelyRate)
{
    if (!HasSync(bytes))
        return false;
    Version = bytes[1] >> 3 & 3;
    Layer = bytes[1] >> 1 & 3;
    HasCRC = !(bytes[1] & 1);
    IsPrivate = bytes[2] & 1;
    ChannelMode = bytes[3] >> 6;
    ModeExtension = bytes[3] >> 4 & 3;
    IsCopyright = bytes[3] & 8;
    IsOriginal = bytes[3] & 4;
    Emphasis = bytes[3] & 3;

    constexpr uint32_t sampleRates[] = {44100, 48000, 32000};
    SampleRate = sampleRates[bytes[2] >> 2 & 3] >> (Version == MPEG1 ? 0 : Version == MPEG2 ? 1 : 2);
    Samples = Layer == LayerI ? 384 : Layer == LayerIII && Version != MPEG1 ? 576 : 1152;
    padding_ = !(bytes[2] & 2) ? 0 : Layer == LayerI ? 4 : 1;
    const size_t table = Version == MPEG1 ? 3 - Layer : Layer == LayerI ? 3 : 4;
    BitRate = BitRates[table][bytes[2] >> 4];
    IsFreeFormat = BitRate == 0;
    if (IsFreeFormat)
        FindFreeFormatRate(bytes, likelyRate);
    Length = LengthAt(BitRate);
    return true;
}

bool MPEGFrameHeader::IsOfStream(const MPEGFrameHeader &other) const
{
    return Version == other.Version && Layer == other.Layer && SampleRate == other.SampleRate &&
           IsFreeFormat == other.IsFreeFormat && (!IsFreeFormat || BitRate == other.BitRate);
}

bool MPEGFrameHeader::ReadNext(std::span<const uint8_t> bytes, const MPEGFrameHeader &first)
{
    if (!Read(bytes, first.BitRate))
        return false;
    if (Length == 0) {   // the last frame of free format, whose length does not follow from the next one
        BitRate = first.BitRate;
        Length = LengthAt(BitRate);
    }
    return IsOfStream(first);
}

uint32_t MPEGFrameHeader::LengthAt(uint32_t bitRate) const
{
    if (bitRate == 0)
        return 0;
    const uint32_t slots = bitRate * 1000 * (Samples / 8) / SampleRate;
    return (Layer == LayerI ? slots / 4 * 4 : slots) + padding_;
}

// Headers of free format do not state the bit rate. It follows from the distance to the next frame.
void MPEGFrameHeader::FindFreeFormatRate(std::span<const uint8_t> bytes, uint32_t likelyRate)
{
    constexpr uint32_t minRate = 8, maxRate = 640;
    if (likelyRate != 0 && IsFollowedAt(likelyRate, bytes)) {
        BitRate = likelyRate;
        return;
    }
    for (uint32_t rate = minRate; rate <= maxRate && BitRate == 0; ++rate)
        if (IsFollowedAt(rate, bytes))
            BitRate = rate;
}

// Whether another header follows this frame if it has that bit rate. Between headers of a stream, only the
// padding bit may differ in the first three bytes.
bool MPEGFrameHeader::IsFollowedAt(uint32_t rate, std::span<const uint8_t> bytes) const
{
    const size_t next = LengthAt(rate);
    return next + 4 <= bytes.size() && HasSync(bytes.subspan(next)) && bytes[next + 1] == bytes[1] &&
           (bytes[next + 2] & 0xFC) == (bytes[2] & 0xFC);
}

// Other data often contains bytes that look like a header, but rarely several at the right distances.
static bool IsFollowed(std::span<const uint8_t> bytes, const MPEGFrameHeader &first)
{
    constexpr int minFollowers = 4;
    MPEGFrameHeader next = first;
    for (int followers = 0; followers < minFollowers; ++followers) {
        if (next.Length == 0)
            return false;
        if (next.Length > bytes.size())
            return followers > 0;
        bytes = bytes.subspan(next.Length);
        if (bytes.size() < 4)
            return true;
        if (!next.ReadNext(bytes, first))
            return false;
    }
    return true;
}

size_t FindMPEGFrame(std::span<const uint8_t> bytes, MPEGFrameHeader &header)
{
    for (size_t at = 0; at + 4 <= bytes.size(); ++at)
        if (header.Read(bytes.subspan(at)) && IsFollowed(bytes.subspan(at), header))
            return at;
    return bytes.size();
}
