/*
 * Looks in the first frame of a stream for the values that encoders store there. The constructor
 * searches for three names at fixed offsets and calls the reader that belongs to the name it
 * finds; without one, Kind stays None. ReadXing takes the optional fields in turn and gives
 * ReadLame the offset behind them. The readers check sizes before they read, because Number and
 * Text don't. Both the search for names and the test of the checksum add to HasWrongBit.
 */
#include "formats/mp3/info_frame.h"

#include "core/byte_order.h"
#include "core/text/text_tools.h"
#include "core/wrong_bits.h"

#include <algorithm>
#include <array>
#include <string_view>
#include <vector>

namespace
{

using Bytes = std::span<const uint8_t>;

uint32_t Number(Bytes bytes, size_t offset, size_t size)
{
    return ReadBigEndian(&bytes[offset], size);
}

XStr Text(Bytes bytes, size_t offset, size_t size)
{
    return XStr::FromAnsi({reinterpret_cast<const char *>(bytes.data()) + offset, size});
}

// The low 9 bits are the amount and bit 9 is the sign; higher bits are ignored. So 0x233 gives
// -51, which is -5.1 decibels.
int32_t Gain(uint32_t field)
{
    const auto tenths = static_cast<int32_t>(field & 0x1FF);
    return field & 0x200 ? -tenths : tenths;
}

// Other programs change values without renewing the checksum, so only a single wrong bit counts as damage.
bool HasOneWrongBit(Bytes bytes, uint16_t crc)
{
    // A stored 0 counts as no checksum. The search below computes a checksum for each bit, 1520
    // times for 190 bytes, so it only runs after a mismatch.
    if (crc == 0 || MPEGInfoFrame::UpdateCRC(0, bytes) == crc)
        return false;
    std::vector<uint8_t> changed(bytes.begin(), bytes.end());
    for (uint8_t &byte : changed)
        for (int bit = 1; bit < 256; bit *= 2) {
            byte = static_cast<uint8_t>(byte ^ bit);
            if (MPEGInfoFrame::UpdateCRC(0, changed) == crc)
                return true;
            // Restores the byte, so that each try differs from the frame in a single bit.
            byte = static_cast<uint8_t>(byte ^ bit);
        }
    return false;
}

}   // namespace

// With the reversed polynomial 0x8005.
uint16_t MPEGInfoFrame::UpdateCRC(uint16_t crc, Bytes bytes)
{
    static constexpr auto table = [] {
        std::array<uint16_t, 256> values = {};
        for (uint32_t byte = 0; byte < values.size(); ++byte) {
            uint32_t value = byte;
            for (int bit = 0; bit < 8; ++bit)
                value = value >> 1 ^ (value & 1 ? 0xA001 : 0);
            values[byte] = static_cast<uint16_t>(value);
        }
        return values;
    }();
    // Since the old value is an input, data can be passed in pieces, as ComputeCRCs does frame by
    // frame.
    for (const uint8_t byte : bytes)
        crc = static_cast<uint16_t>(crc >> 8 ^ table[(crc ^ byte) & 0xFF]);
    return crc;
}

MPEGInfoFrame::MPEGInfoFrame(const MPEGFrameHeader &header, Bytes bytes)
{
    if (header.Length > bytes.size())
        return;
    bytes = bytes.first(header.Length);
    // The Xing header follows the side information. Its offset is the same with and without a checksum.
    const bool isMono = header.ChannelMode == MPEGFrameHeader::Mono;
    // These are the 4 bytes of the header plus 32, 17 or 9 of side information.
    const size_t xing = header.Version == MPEGFrameHeader::MPEG1 ? (isMono ? 21 : 36) : (isMono ? 13 : 21);
    constexpr size_t vbri = 36;
    const auto isAt = [&](size_t offset, std::string_view name) {
        // The limit keeps substr from throwing if the frame ends before the offset.
        const std::string_view found = AsText(bytes).substr(std::min(offset, bytes.size()), name.size());
        HasWrongBit |= DifferByOneBit(found, name);
        return found == name || DifferByOneBit(found, name);
    };
    if (isAt(xing, "Xing"))
        ReadXing(bytes, xing, Xing);
    else if (isAt(xing, "Info"))
        ReadXing(bytes, xing, Info);
    else if (isAt(vbri, "VBRI"))
        ReadVBRI(bytes.subspan(vbri));
}

void MPEGInfoFrame::ReadXing(Bytes frame, size_t start, Kinds kind)
{
    enum Fields { HasFrames = 1, HasBytes = 2, HasTable = 4, HasQuality = 8 };
    Bytes bytes = frame.subspan(start);
    if (bytes.size() < 8)
        return;
    Kind = kind;
    Flags = Number(bytes, 4, 4);
    bytes = bytes.subspan(8);
    // An absent field takes no space, so the calls must follow the order in the file. The value is
    // always the first 4 bytes; for the table it is dropped, and the call only skips the 100
    // bytes.
    const auto take = [&](uint32_t field, size_t size) -> std::optional<uint32_t> {
        if (!(Flags & field) || bytes.size() < size)
            return std::nullopt;
        const uint32_t value = Number(bytes, 0, 4);
        bytes = bytes.subspan(size);
        return value;
    };
    FrameCount = take(HasFrames, 4);
    ByteCount = take(HasBytes, 4);
    take(HasTable, 100);
    Quality = take(HasQuality, 4).value_or(0);
    // With all four fields in MPEG 1 stereo, the offset is 36 + 8 + 4 + 4 + 100 + 4 = 156.
    ReadLame(frame, frame.size() - bytes.size());
}

void MPEGInfoFrame::ReadLame(Bytes frame, size_t start)
{
    constexpr size_t size = 36, crcOffset = 34;
    const Bytes bytes = frame.subspan(start);
    if (bytes.size() < size || bytes[0] < '0' || bytes[0] > 'z')
        return;
    Encoder = Text(bytes, 0, 4);
    if (Encoder == L"LAME")
        Encoder += L" ";
    Encoder += Text(bytes, 4, 5);
    Encoder.Trim();
    // Two values of 12 bits share 3 bytes: 0x24045C is a delay of 576 and a padding of 1116.
    const uint32_t delays = Number(bytes, 21, 3);
    LameValues = Lame{
        .Delay = delays >> 12,
        .Padding = delays & 0xFFF,
        .TrackGain = Gain(Number(bytes, 15, 2)),
        .AlbumGain = Gain(Number(bytes, 17, 2)),
        .Preset = Number(bytes, 26, 2) & 0x7FF,
        .MusicLength = Number(bytes, 28, 4),
        .MusicCRC = static_cast<uint16_t>(Number(bytes, 32, 2)),
    };
    // FFmpeg always computes the checksum of the first 190 bytes, LAME that of all bytes before it.
    constexpr size_t checkedByAll = 190;
    // An extension at 156 has its checksum at 190. At other offsets, only that of LAME itself is
    // tested.
    if (start + crcOffset == checkedByAll || Encoder.StartsWith(L"LAME"))
        HasWrongBit |= HasOneWrongBit(frame.first(start + crcOffset),
                                      static_cast<uint16_t>(Number(bytes, crcOffset, 2)));
}

void MPEGInfoFrame::ReadVBRI(Bytes bytes)
{
    // The last field read ends at 14 + 4 = 18.
    if (bytes.size() < 18)
        return;
    Kind = VBRI;
    Delay = Number(bytes, 6, 2);
    Quality = Number(bytes, 8, 2);
    ByteCount = Number(bytes, 10, 4);
    FrameCount = Number(bytes, 14, 4);
    Encoder = L"FhG";
}
