/*
 * Recomputes the checksum of a layer II frame and compares it with the stored one. The protected
 * range has no fixed length: it ends after the scale factor selection bits, whose number follows
 * from the allocation fields before them. The frame is therefore parsed with a bit reader that
 * feeds what it returns into the checksum, so the fields must be read in the order of the stream.
 */
#include "formats/mp3/layer2.h"

#include <algorithm>
#include <array>

namespace
{

// The number of subbands whose bit allocation is stored in 4, 3 and 2 bits.
using SubbandTable = std::array<size_t, 3>;

// ISO 11172-3, table B.2, and ISO 13818-3, table B.1.
const SubbandTable &TableOf(const MPEGFrameHeader &header)
{
    // For example, "wide" describes 11 + 12 + 7 = 30 subbands, whose allocation takes 11 * 4 + 12
    // * 3 + 7 * 2 = 94 bits per channel.
    static constexpr SubbandTable narrow = {11, 12, 4}, wide = {11, 12, 7}, low = {2, 6, 0},
                                  low32 = {2, 10, 0}, lowRates = {4, 7, 19};
    // The table depends on the rate per channel: 192 kbit/s in stereo count as 96, which selects
    // "wide" except at 48 kHz.
    const uint32_t rate = header.BitRate / header.Channels();
    if (header.Version != MPEGFrameHeader::MPEG1)
        return lowRates;
    if (rate <= 48)
        return header.SampleRate == 32000 ? low32 : low;
    return header.SampleRate == 48000 || rate <= 80 ? narrow : wide;
}

class CheckedBits
{
public:
    CheckedBits(std::span<const uint8_t> bytes, size_t position) : bytes_(bytes), position_(position) {}

    // Stops at the end of the bytes, so a truncated frame gives a shorter value instead of an
    // access beyond the span.
    uint32_t Read(size_t count)
    {
        uint32_t value = 0;
        for (; count > 0 && position_ / 8 < bytes_.size(); --count, ++position_) {
            const uint32_t bit = bytes_[position_ / 8] >> (7 - position_ % 8) & 1;
            value = value << 1 | bit;
            CRC = (CRC << 1 ^ ((CRC >> 15 ^ bit) & 1 ? 0x8005 : 0)) & 0xFFFF;
        }
        return value;
    }
    // Skips bits without adding them to the checksum.
    void MoveTo(size_t position) { position_ = position; }

    uint32_t CRC = 0xFFFF;

private:
    std::span<const uint8_t> bytes_;
    size_t position_;
};

}   // namespace

bool HasWrongLayerIICRC(const MPEGFrameHeader &header, std::span<const uint8_t> frame)
{
    constexpr size_t syncBits = 16, headerBits = 32, crcBits = 16;
    // Bytes 4 and 5 hold the stored checksum, so a shorter frame cannot be compared.
    if (header.Layer != MPEGFrameHeader::LayerII || !header.HasCRC || frame.size() < 6)
        return false;
    const SubbandTable &table = TableOf(header);
    const size_t subbands = table[0] + table[1] + table[2], channels = header.Channels();
    // From this subband on, the channels share their allocation.
    const size_t shared = header.ChannelMode == MPEGFrameHeader::JointStereo
                              ? std::min<size_t>(4 * (header.ModeExtension + 1), subbands)
                              : subbands;
    CheckedBits bits(frame, syncBits);
    bits.Read(headerBits - syncBits);
    // The stored checksum lies between the header and the allocation, but does not cover itself.
    bits.MoveTo(headerBits + crcBits);
    size_t used = 0;   // subbands of all channels that contain audio
    for (size_t band = 0; band < subbands; ++band) {
        const size_t size = band < table[0] ? 4 : band < table[0] + table[1] ? 3 : 2;
        // A shared subband has one allocation field, but selection bits for both channels. With a
        // mode extension of 1, sharing begins at subband 4 * 2 = 8.
        for (size_t channel = 0; channel < (band < shared ? channels : 1); ++channel)
            used += bits.Read(size) ? (band < shared ? 1 : channels) : 0;
    }
    constexpr size_t selectionBits = 2;   // how the scale factors are stored
    for (; used > 0; --used)
        bits.Read(selectionBits);
    return bits.CRC != (uint32_t{frame[4]} << 8 | frame[5]);
}
