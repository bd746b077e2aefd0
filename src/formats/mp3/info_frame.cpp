#include "formats/mp3/info_frame.h"

#include "core/byte_order.h"
#include "core/text/text_tools.h"

#include <algorithm>
#include <string_view>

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

int32_t Gain(uint32_t field)
{
    const auto tenths = static_cast<int32_t>(field & 0x1FF);
    return field & 0x200 ? -tenths : tenths;
}

}   // namespace

MPEGInfoFrame::MPEGInfoFrame(const MPEGFrameHeader &header, Bytes bytes)
{
    if (header.Length > bytes.size())
        return;
    bytes = bytes.first(header.Length);
    // The Xing header follows the side information. Its offset is the same with and without a checksum.
    const bool isMono = header.ChannelMode == MPEGFrameHeader::Mono;
    const size_t xing = header.Version == MPEGFrameHeader::MPEG1 ? (isMono ? 21 : 36) : (isMono ? 13 : 21);
    constexpr size_t vbri = 36;
    if (bytes.size() > xing &&
        (AsText(bytes.subspan(xing)).starts_with("Xing") || AsText(bytes.subspan(xing)).starts_with("Info")))
        ReadXing(bytes.subspan(xing));
    else if (bytes.size() > vbri && AsText(bytes.subspan(vbri)).starts_with("VBRI"))
        ReadVBRI(bytes.subspan(vbri));
}

void MPEGInfoFrame::ReadXing(Bytes bytes)
{
    enum Fields { HasFrames = 1, HasBytes = 2, HasTable = 4, HasQuality = 8 };
    if (bytes.size() < 8)
        return;
    Kind = AsText(bytes).starts_with("Xing") ? Xing : Info;
    Flags = Number(bytes, 4, 4);
    bytes = bytes.subspan(8);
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
    ReadLame(bytes);
}

void MPEGInfoFrame::ReadLame(Bytes bytes)
{
    constexpr size_t size = 36;
    if (bytes.size() < size || bytes[0] < '0' || bytes[0] > 'z')
        return;
    Encoder = Text(bytes, 0, 4);
    if (Encoder == L"LAME")
        Encoder += L" ";
    Encoder += Text(bytes, 4, 5);
    Encoder.Trim();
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
}

void MPEGInfoFrame::ReadVBRI(Bytes bytes)
{
    if (bytes.size() < 18)
        return;
    Kind = VBRI;
    Delay = Number(bytes, 6, 2);
    Quality = Number(bytes, 8, 2);
    ByteCount = Number(bytes, 10, 4);
    FrameCount = Number(bytes, 14, 4);
    Encoder = L"FhG";
}
