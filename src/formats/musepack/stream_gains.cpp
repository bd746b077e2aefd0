/*
 * Writes ReplayGain values into the header of a Musepack stream, in place and without changing the
 * file's length. WriteTo skips an ID3v2 tag, tells the stream version by the signature, and edits
 * either the packet "RG" of version 8 or the fixed header of version 7. Both ways first read the
 * old bytes and change only the values that are set, so the others are written back as they were.
 */
#include "formats/musepack/stream_gains.h"

#include "core/memory.h"
#include "formats/musepack/packets.h"
#include "tags/id3/id3v2.h"

#include <algorithm>
#include <cstring>

namespace
{

// Limits the value first, as converting a double outside the range of the type is undefined. NaN
// passes through the limits, so callers must handle it before.
uint16_t ToField(double value)
{
    return static_cast<uint16_t>(std::clamp(value, 0.0, 65535.0));
}

// The gains in stream version 8. The packet "RG" has a version and four numbers.
struct GainPacket {
    static constexpr size_t Size = 9;
    int64_t Position = 0;
    uint8_t Bytes[Size];

    bool Find(const PendingEdit &file, int64_t firstPacket);
    void Set(const StreamGains &gains);
};

bool GainPacket::Find(const PendingEdit &file, int64_t firstPacket)
{
    int64_t start = firstPacket;
    std::optional<MPCPacket> packet = ReadMPCPacket(file, start);
    while (packet && !packet->IsEnd() && packet->Key() != "RG") {
        start += packet->Size;
        packet = ReadMPCPacket(file, start);
    }
    // A stream without this packet gets none, since only existing bytes are replaced.
    if (!packet || packet->IsEnd())
        return false;
    Position = start + static_cast<int64_t>(packet->HeaderSize);
    // A packet with less room than the nine bytes is refused, or Set's result would overwrite the
    // next packet.
    return start + packet->Size - Position >= static_cast<int64_t>(Size) &&
           file.ReadAt(Position, Bytes, Size);
}

void GainPacket::Set(const StreamGains &gains)
{
    constexpr float reference = 64.82f;   // dB
    Bytes[0] = 1;
    for (size_t field = 0; field < StreamGains::Count; ++field) {
        if (!gains.Values[field])
            continue;
        const double value = *gains.Values[field];
        const bool isGain = field == StreamGains::TrackGain || field == StreamGains::AlbumGain;
        // A gain of -6 dB becomes 64.82 + 6 = 70.82, times 256 and rounded 18130, stored as 0x46
        // 0xD2. A peak of 0 gives minus infinity, which ToField turns into 0.
        const double decibels = isGain ? reference - value : 20 * std::log10(value * 32768);
        const uint16_t stored = std::isnan(value) ? 0 : ToField(std::round(decibels * 256));
        Bytes[1 + 2 * field] = static_cast<uint8_t>(stored >> 8);
        Bytes[2 + 2 * field] = static_cast<uint8_t>(stored);
    }
}

// Sets the gains in stream version 7. They are little-endian numbers in the first 20 bytes, with the track's
// peak twice.
void SetInHeader(uint8_t *header, const StreamGains &gains)
{
    struct HeaderField {
        size_t Field;
        size_t Offset;
        double Scale;
    };
    // The scale of 100 also marks the gains, which are signed, while peaks are not.
    constexpr HeaderField fields[] = {
        {StreamGains::TrackGain, 14, 100},         {StreamGains::TrackPeak, 12, 32768},
        {StreamGains::TrackPeak, 8, 32768 / 1.18}, {StreamGains::AlbumGain, 18, 100},
        {StreamGains::AlbumPeak, 16, 32768},
    };
    for (const HeaderField &field : fields) {
        const auto &value = gains.Values[field.Field];
        if (!value)
            continue;
        const bool isGain = field.Scale == 100;
        const double scaled = std::floor(*value * field.Scale + 0.5);
        // A gain of -6.5 dB becomes -650, stored as 0xFD76 in two's complement. A peak of 1
        // becomes 32768, which fits only because peaks are unsigned.
        const uint16_t stored =
            std::isnan(*value) ? 0
            : isGain ? static_cast<uint16_t>(static_cast<int16_t>(std::clamp(scaled, -32768.0, 32767.0)))
                     : ToField(scaled);
        header[field.Offset] = static_cast<uint8_t>(stored);
        header[field.Offset + 1] = static_cast<uint8_t>(stored >> 8);
    }
}

}   // namespace

bool StreamGains::WriteTo(PendingEdit &file) const
{
    constexpr std::string_view signature = "MPCK";
    const int64_t start = TagID3v2(file).GetTagSize();
    uint8_t header[20];
    if (!file.ReadAt(start, header, sizeof header))
        return false;
    if (std::memcmp(header, signature.data(), signature.size()) == 0) {
        GainPacket packet;
        if (!packet.Find(file, start + std::ssize(signature)))
            return false;
        packet.Set(*this);
        return file.Replace(packet.Position, GainPacket::Size, XMem(packet.Bytes, std::end(packet.Bytes)));
    }
    // The lower four bits are the major version; the upper ones may differ.
    if (std::memcmp(header, "MP+", 3) != 0 || (header[3] & 0xF) != 7)
        return false;
    SetInHeader(header, *this);
    return file.Replace(start, sizeof header, XMem(header, std::end(header)));
}
