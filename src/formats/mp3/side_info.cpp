/*
 * Reads and changes the side information of layer III frames, whose fields do not begin at byte
 * boundaries. Layout derives their positions from the header, and the other functions depend on
 * it. The constructor of MPEGSideInfo collects the sizes and checks the checksum, for which it
 * also tries volume changes with ChangeVolume. MPEGFrameData uses these sizes to cut out the audio
 * data of each frame, so it must be given the frames in stream order.
 */
#include "formats/mp3/side_info.h"

#include <algorithm>

namespace
{

// ISO 11172-3, 2.4.1.7 and ISO 13818-3, 2.4.1.7. Offsets and sizes are in bits.
struct Layout {
    size_t Start, Size, DataStartSize, FirstPart, PartSize, Parts;

    explicit Layout(const MPEGFrameHeader &header)
    {
        const bool isMono = header.ChannelMode == MPEGFrameHeader::Mono;
        const bool isMPEG1 = header.Version == MPEGFrameHeader::MPEG1;
        Start = header.HasCRC ? 48 : 32;
        Size = (isMPEG1 ? (isMono ? 17 : 32) : (isMono ? 9 : 17)) * size_t{8};
        DataStartSize = isMPEG1 ? 9 : 8;
        Parts = header.Channels() * (isMPEG1 ? 2 : 1);   // one for each channel and granule
        PartSize = isMPEG1 ? 59 : 63;
        // The parts fill the end of the side information, so their start is counted from there.
        // MPEG 1 in stereo without a checksum has 4 parts of 59 bits: 32 + 256 - 236 = 52.
        FirstPart = Start + Size - Parts * PartSize;
    }
    // Must be true before bits are read or written, because ReadBits and WriteBits do not check
    // the size of the frame.
    bool Fits(const MPEGFrameHeader &header, std::span<const uint8_t> frame) const
    {
        return header.Layer == MPEGFrameHeader::LayerIII && (Start + Size) / 8 <= frame.size();
    }
};

constexpr size_t DataSizeBits = 12, GainOffset = 21, GainBits = 8;   // in each part
constexpr size_t CRCStart = 32, CRCBits = 16;                        // in the frame

uint32_t ReadBits(std::span<const uint8_t> bytes, size_t offset, size_t count)
{
    uint32_t value = 0;
    for (const size_t end = offset + count; offset < end; ++offset)
        value = value << 1 | (bytes[offset / 8] >> (7 - offset % 8) & 1);
    return value;
}

// Writes the highest of the "count" bits first and leaves the neighbouring bits in the same bytes
// unchanged.
void WriteBits(std::span<uint8_t> bytes, size_t offset, size_t count, uint32_t value)
{
    while (count-- > 0) {
        const auto bit = static_cast<uint8_t>(0x80 >> offset % 8);
        uint8_t &byte = bytes[offset++ / 8];
        byte = static_cast<uint8_t>(value >> count & 1 ? byte | bit : byte & ~bit);
    }
}

// Takes the previous result as "crc", so that separate ranges can be joined into one checksum.
uint32_t UpdateCRC(uint32_t crc, std::span<const uint8_t> bytes)
{
    for (const uint8_t byte : bytes)
        for (int bit = 7; bit >= 0; --bit)
            crc = (crc << 1 ^ (((crc >> 15 ^ byte >> bit) & 1) ? 0x8005 : 0)) & 0xFFFF;
    return crc;
}

// Of the header and the side information.
uint32_t ComputeCRC(const Layout &layout, std::span<const uint8_t> frame)
{
    // Covers the last two header bytes, then continues at byte 32 / 8 + 2 = 6, behind the stored
    // checksum. This holds only for frames that have one.
    const uint32_t crc = UpdateCRC(0xFFFF, frame.subspan(2, 2));
    return UpdateCRC(crc, frame.subspan(CRCStart / 8 + 2, layout.Size / 8));
}

bool MatchesOtherVolume(const MPEGFrameHeader &header, std::span<const uint8_t> frame, uint32_t crc)
{
    constexpr int maxSteps = MPEGSideInfo::MaxVolumeSteps;
    // ChangeVolume also renews the checksum of the copy, so a match means that the stored one was
    // computed at that volume. Step 0 is excluded, since it leaves the copy as it is and its
    // checksum would match trivially.
    for (int steps = -maxSteps; steps <= maxSteps; ++steps) {
        std::vector<uint8_t> changed(frame.begin(), frame.end());
        MPEGSideInfo::ChangeVolume(header, changed, steps);
        if (steps != 0 && ReadBits(changed, CRCStart, CRCBits) == crc)
            return true;
    }
    return false;
}

}   // namespace

MPEGSideInfo::MPEGSideInfo(const MPEGFrameHeader &header, std::span<const uint8_t> frame)
{
    const Layout layout(header);
    // For other layers and truncated frames, the members keep their defaults: no data and no wrong
    // checksum.
    if (!layout.Fits(header, frame))
        return;
    size_t bits = 0;
    for (size_t part = 0; part < layout.Parts; ++part)
        bits += ReadBits(frame, layout.FirstPart + part * layout.PartSize, DataSizeBits);
    // This refers to the caller's bytes, which must outlive the object.
    contents_ = frame.subspan((layout.Start + layout.Size) / 8);
    // Rounds up to whole bytes: four parts of 1001 bits are 4004 bits, hence 501 bytes.
    dataSize_ = (bits + 7) / 8;
    bytesBefore_ = ReadBits(frame, layout.Start, layout.DataStartSize);
    if (header.HasCRC) {
        const uint32_t crc = ReadBits(frame, CRCStart, CRCBits);
        // The costly search runs only after a mismatch, and its copies are limited to the header
        // and side information.
        hasWrongCRC_ = ComputeCRC(layout, frame) != crc &&
                       !MatchesOtherVolume(header, frame.first((layout.Start + layout.Size) / 8), crc);
    }
}

void MPEGSideInfo::ChangeVolume(const MPEGFrameHeader &header, std::span<uint8_t> frame, int steps)
{
    const Layout layout(header);
    if (steps == 0 || !layout.Fits(header, frame))
        return;
    for (size_t part = 0; part < layout.Parts; ++part) {
        const size_t offset = layout.FirstPart + part * layout.PartSize + GainOffset;
        const auto gain = static_cast<int>(ReadBits(frame, offset, GainBits));
        // The result is limited to 0 to 255, so a change cannot always be undone: a gain of 250
        // raised by 10 steps becomes 255 and is skipped from then on.
        if (gain != 0 && gain != 255)   // programs leave the limits as they are
            WriteBits(frame, offset, GainBits, static_cast<uint32_t>(std::clamp(gain + steps, 0, 255)));
    }
    // This comes last, because the checksum covers the gains changed above.
    if (header.HasCRC)
        WriteBits(frame, CRCStart, CRCBits, ComputeCRC(layout, frame));
}

std::span<const uint8_t> MPEGFrameData::Add(const MPEGSideInfo &frame)
{
    // Keeps just the bytes that the frame refers to. With 500 bytes stored, 100 referred to, 381
    // new ones and a data size of 417, the buffer holds 481 bytes, of which 417 are returned and
    // 64 remain unused. After a start in mid-stream, fewer bytes than required may be there.
    const size_t before = std::min(bytes_.size(), frame.BytesInEarlierFrames());
    bytes_.erase(bytes_.begin(), bytes_.end() - static_cast<std::ptrdiff_t>(before));
    bytes_.insert(bytes_.end(), frame.Contents().begin(), frame.Contents().end());
    end_ = std::min(bytes_.size(), frame.DataSize());
    return std::span(bytes_).first(end_);
}
