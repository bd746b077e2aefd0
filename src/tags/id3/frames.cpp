#include "tags/id3/frames.h"

#include "core/byte_order.h"
#include "core/text/text_tools.h"

#include <algorithm>
#include <cstring>

namespace id3parser
{

namespace
{

using Bytes = std::span<const uint8_t>;

constexpr size_t HeaderSize = 10;
constexpr size_t SizeLimit = 1 << 28;   // sizes are stored in 28 bits

// clang-format off
constexpr struct {
    char Old[4];
    char New[5];
} Version22Names[] = {
    {"BUF", "RBUF"}, {"CNT", "PCNT"}, {"COM", "COMM"}, {"CRA", "AENC"}, {"EQU", "EQUA"}, {"ETC", "ETCO"},
    {"GEO", "GEOB"}, {"GP1", "GRP1"}, {"IPL", "IPLS"}, {"MCI", "MCDI"}, {"MLL", "MLLT"}, {"MVI", "MVIN"},
    {"MVN", "MVNM"}, {"PCS", "PCST"}, {"PIC", "APIC"}, {"POP", "POPM"}, {"REV", "RVRB"}, {"RVA", "RVAD"},
    {"SLT", "SYLT"}, {"STC", "SYTC"}, {"TAL", "TALB"}, {"TBP", "TBPM"}, {"TCM", "TCOM"}, {"TCO", "TCON"},
    {"TCP", "TCMP"}, {"TCR", "TCOP"}, {"TDA", "TDAT"}, {"TDY", "TDLY"}, {"TEN", "TENC"}, {"TFT", "TFLT"},
    {"TIM", "TIME"}, {"TKE", "TKEY"}, {"TLA", "TLAN"}, {"TLE", "TLEN"}, {"TMT", "TMED"}, {"TOA", "TOPE"},
    {"TOF", "TOFN"}, {"TOL", "TOLY"}, {"TOR", "TORY"}, {"TOT", "TOAL"}, {"TP1", "TPE1"}, {"TP2", "TPE2"},
    {"TP3", "TPE3"}, {"TP4", "TPE4"}, {"TPA", "TPOS"}, {"TPB", "TPUB"}, {"TRC", "TSRC"}, {"TRD", "TRDA"},
    {"TRK", "TRCK"}, {"TS2", "TSO2"}, {"TSA", "TSOA"}, {"TSC", "TSOC"}, {"TSI", "TSIZ"}, {"TSP", "TSOP"},
    {"TSS", "TSSE"}, {"TST", "TSOT"}, {"TT1", "TIT1"}, {"TT2", "TIT2"}, {"TT3", "TIT3"}, {"TXT", "TEXT"},
    {"TXX", "TXXX"}, {"TYE", "TYER"}, {"UFI", "UFID"}, {"ULT", "USLT"}, {"WAF", "WOAF"}, {"WAR", "WOAR"},
    {"WAS", "WOAS"}, {"WCM", "WCOM"}, {"WCP", "WCOP"}, {"WPB", "WPUB"}, {"WXX", "WXXX"},
};
// clang-format on

uint32_t IdOfVersion22(std::string_view name)
{
    for (const auto &names : Version22Names)
        if (name == names.Old)
            return frameId(names.New);
    return 0;
}

constexpr uint8_t UnsynchronisedTag = 0x80, ExtendedHeader = 0x40, Footer = 0x10;   // flags of the tag header

// Decodes a number with seven bits in each of four bytes. If a byte has its highest bit set, the result is
// larger than any valid size.
uint32_t Syncsafe(Bytes bytes)
{
    uint32_t value = 0;
    for (const uint8_t byte : bytes)
        value = byte < 0x80 ? value << 7 | byte : UINT32_MAX;
    return value;
}

void AppendSyncsafe(XMem &out, uint32_t value)
{
    for (int shift = 21; shift >= 0; shift -= 7)
        out.push_back(value >> shift & 0x7F);
}

// Returns the frames and the data after them, without an extended header.
Bytes SkipExtendedHeader(Bytes body, int version)
{
    if (body.size() < 4)
        return body;
    const uint64_t length = version == 3 ? uint64_t(4) + ReadBigEndian(body.data()) : Syncsafe(body.first(4));
    return body.subspan(std::min<uint64_t>(length, body.size()));
}

// Unsynchronisation inserts a zero after each 0xFF that could be mistaken for the start of audio. Some
// programs set the flag without changing the data. Such data is returned unchanged.
XMem WithoutUnsynchronisation(Bytes bytes)
{
    XMem plain;
    plain.reserve(bytes.size());
    for (size_t i = 0; i < bytes.size(); i++) {
        plain.push_back(bytes[i]);
        if (bytes[i] != 0xFF || i + 1 == bytes.size())
            continue;
        if (bytes[i + 1] >= 0xE0)
            return XMem(bytes.begin(), bytes.end());
        i += bytes[i + 1] == 0;
    }
    return plain;
}

// Converts the three-letter picture format of version 2.2 to a MIME type.
bool TurnIntoVersion23Picture(XMem &data)
{
    if (data.size() < 4 || data[0] > 1)
        return false;
    const std::string_view format(reinterpret_cast<const char *>(&data[1]), 3);
    const std::string_view type = format == "GIF"   ? "image/gif"
                                  : format == "JPG" ? "image/jpeg"
                                  : format == "PNG" ? "image/png"
                                                    : "image/x-unknown";
    data.erase(data.begin() + 1, data.begin() + 4);
    data.insert(data.begin() + 1, 0);
    data.insert(data.begin() + 1, type.begin(), type.end());
    return true;
}

struct FrameHeader {
    uint32_t Id;
    size_t Length;   // of the header
    uint32_t Size;   // of the data after the header
    uint16_t Flags;
};

// Returns nothing if the bytes are not a frame, or if its size exceeds the available data.
std::optional<FrameHeader> ReadFrameHeader(Bytes bytes, int version, bool syncsafe)
{
    FrameHeader header{0, version == 2 ? size_t(6) : HeaderSize, 0, 0};
    if (bytes.size() < header.Length)
        return {};
    const std::string_view name(reinterpret_cast<const char *>(bytes.data()), version == 2 ? 3 : 4);
    // Some programs have copied frames of version 2.2 to later versions.
    const bool shortName = version == 2 || name[3] == 0;
    const auto isNameLetter = [](char c) { return (c >= 'A' && c <= 'Z') || (c >= '0' && c <= '9'); };
    if (!std::ranges::all_of(name.substr(0, 3), isNameLetter) ||
        !(shortName || name[3] == ' ' || isNameLetter(name[3])))
        return {};
    header.Id = shortName ? IdOfVersion22(name.substr(0, 3)) : frameId(name);
    if (version == 2) {
        header.Size = ReadBigEndian(&bytes[3], 3);
    } else {
        header.Size = syncsafe ? Syncsafe(bytes.subspan(4, 4)) : ReadBigEndian(&bytes[4]);
        header.Flags = ReadBigEndian<uint16_t>(&bytes[8]);
    }
    if (header.Size > bytes.size() - header.Length)
        return {};
    return header;
}

constexpr uint16_t Opaque23 = 0x00E0;   // compressed, encrypted, grouped
constexpr uint16_t Opaque24 = 0x704C;   // also read-only, or with alter preservation flags
constexpr uint16_t Unsynchronised24 = 0x0002, LengthGiven24 = 0x0001;

frame MakeFrame(const FrameHeader &header, Bytes body, int version)
{
    frame frame{header.Id, {}, (header.Flags & (version == 3 ? Opaque23 : Opaque24)) != 0, header.Flags};
    if (!frame.opaque && version == 4) {
        if ((header.Flags & LengthGiven24) && body.size() >= 4)
            body = body.subspan(4);
        if (header.Flags & Unsynchronised24) {
            frame.data = WithoutUnsynchronisation(body);
            return frame;
        }
    }
    frame.data.assign(body.begin(), body.end());
    if (version == 2 && frame.id == frameId("APIC") && !TurnIntoVersion23Picture(frame.data))
        frame.id = 0;
    return frame;
}

tag ReadFrames(Bytes body, int version, bool syncsafe)
{
    tag tag{version, {}, {}};
    while (!body.empty() && body[0] != 0) {
        const auto header = ReadFrameHeader(body, version, syncsafe);
        if (!header) {
            tag.rest.assign(body.begin(), body.end());
            break;
        }
        if (header->Size > 0)
            tag.frames.push_back(MakeFrame(*header, body.subspan(header->Length, header->Size), version));
        body = body.subspan(header->Length + header->Size);
    }
    return tag;
}

// Returns the data after the frames and the padding.
Bytes SkipFrames(Bytes body, int version, bool syncsafe)
{
    while (const auto header = ReadFrameHeader(body, version, syncsafe))
        body = body.subspan(header->Length + header->Size);
    return {std::ranges::find_if(body, std::identity()), body.end()};
}

}   // namespace

size_t tagSize(std::span<const uint8_t> header)
{
    constexpr uint8_t unknownFlags = 0x0F;
    if (header.size() < HeaderSize || std::memcmp(header.data(), "ID3", 3) != 0 || (header[5] & unknownFlags))
        return 0;
    const size_t size = Syncsafe(header.subspan(6, 4));
    return size >= SizeLimit ? 0 : HeaderSize + size + (header[5] & Footer ? HeaderSize : 0);
}

std::array<size_t, 2> endsOfFrames(std::span<const uint8_t> bytes)
{
    const int version = bytes[3];
    Bytes body = bytes.subspan(HeaderSize);
    XMem plain;
    if (version < 4 && (bytes[5] & UnsynchronisedTag))
        plain = WithoutUnsynchronisation(body);
    const bool isShortened = !plain.empty() && plain.size() < body.size();
    if (isShortened)
        body = plain;
    if (version > 2 && (bytes[5] & ExtendedHeader))
        body = SkipExtendedHeader(body, version);
    const auto endWith = [&](bool syncsafe) {
        const Bytes rest = SkipFrames(body, version, syncsafe);
        if (isShortened)
            return rest.empty() ? bytes.size() : 0;
        const bool hasFooter =
            (bytes[5] & Footer) && rest.size() >= HeaderSize && AsText(rest).starts_with("3DI");
        return bytes.size() - rest.size() + (hasFooter ? HeaderSize : 0);
    };
    return {endWith(version == 4), endWith(version == 3)};
}

void setTagSize(std::span<uint8_t> bytes)
{
    const size_t size = bytes.size() - HeaderSize - (bytes[5] & Footer ? HeaderSize : 0);
    if (size >= SizeLimit)
        throw writeError();
    for (int i = 0; i < 4; i++)
        bytes[6 + i] = size >> 7 * (3 - i) & 0x7F;
}

tag parseTag(std::span<const uint8_t> bytes)
{
    if (tagSize(bytes) == 0)
        throw parseError();
    const int version = bytes[3];
    const bool unsynchronised = bytes[5] & UnsynchronisedTag;
    const bool extendedHeader = version > 2 && (bytes[5] & ExtendedHeader);
    // ID3v2.2 defines the flag but no compression method.
    const bool compressed = version == 2 && (bytes[5] & ExtendedHeader);
    if (version < 2 || version > 4 || compressed)
        throw parseError();

    const size_t size = std::min<size_t>(Syncsafe(bytes.subspan(6, 4)), bytes.size() - HeaderSize);
    Bytes body = bytes.subspan(HeaderSize, size);
    XMem plain;
    if (unsynchronised && version < 4)
        body = plain = WithoutUnsynchronisation(body);
    if (extendedHeader)
        body = SkipExtendedHeader(body, version);
    tag tag = ReadFrames(body, version, version == 4);
    if (!tag.rest.empty() && version > 2) {
        // Some programs store frame sizes in the format of version 2.3 in a tag of version 2.4, and vice
        // versa.
        id3parser::tag other = ReadFrames(body, version, version == 3);
        if (other.rest.empty())
            return other;
    }
    return tag;
}

XMem writeTag(const tag &tag, const space &space)
{
    XMem out = {'I', 'D', '3', static_cast<uint8_t>(tag.version), 0, 0, 0, 0, 0, 0};
    for (const frame &frame : tag.frames) {
        if (out.size() + frame.data.size() >= SizeLimit)
            throw writeError();
        AppendBigEndian(out, frame.id);
        if (tag.version == 4)
            AppendSyncsafe(out, static_cast<uint32_t>(frame.data.size()));
        else
            AppendBigEndian(out, frame.data.size());
        AppendBigEndian(out, frame.opaque ? frame.flags : 0, 2);
        out.insert(out.end(), frame.data.begin(), frame.data.end());
    }
    out.insert(out.end(), tag.rest.begin(), tag.rest.end());

    const bool stays = space.available >= out.size() &&
                       space.available - out.size() <= std::max(space.maxFree, space.padding);
    const size_t total = stays ? space.available : out.size() + std::min<size_t>(space.padding, 2048);
    out.resize((total + space.alignment - 1) / space.alignment * space.alignment);
    setTagSize(out);
    return out;
}

void prepareForVersion3(tag &tag)
{
    tag.version = 3;
    tag.rest.clear();
    removeFrames(tag, 0);
}

bool removeFrames(tag &tag, uint32_t id)
{
    return std::erase_if(tag.frames, [id](const frame &frame) { return frame.id == id; }) > 0;
}

void sortPictures(tag &tag)
{
    const auto place = [](const frame &frame) {
        if (frame.id != frameId("APIC"))
            return 0;
        const auto picture = pictureInfo(frame);
        return picture && picture->type == 3 ? 1 : 2;
    };
    std::ranges::stable_sort(tag.frames, {}, place);
}

}   // namespace id3parser
