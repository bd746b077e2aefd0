#include "tags/id3/frames.h"

#include "core/byte_order.h"
#include "core/text/text_tools.h"

#include <algorithm>
#include <cstring>

#include <zlib.h>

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
    {"TCP", "TCMP"}, {"TCR", "TCOP"}, {"TCT", "TCAT"}, {"TDA", "TDAT"}, {"TDR", "TDRL"}, {"TDS", "TDES"},
    {"TDY", "TDLY"}, {"TEN", "TENC"}, {"TFT", "TFLT"}, {"TID", "TGID"}, {"TKW", "TKWD"}, {"WFD", "WFED"},
    {"TIM", "TIME"}, {"TKE", "TKEY"}, {"TLA", "TLAN"}, {"TLE", "TLEN"}, {"TMT", "TMED"}, {"TOA", "TOPE"},
    {"TOF", "TOFN"}, {"TOL", "TOLY"}, {"TOR", "TORY"}, {"TOT", "TOAL"}, {"TP1", "TPE1"}, {"TP2", "TPE2"},
    {"TP3", "TPE3"}, {"TP4", "TPE4"}, {"TPA", "TPOS"}, {"TPB", "TPUB"}, {"TRC", "TSRC"}, {"TRD", "TRDA"},
    {"TRK", "TRCK"}, {"TS2", "TSO2"}, {"TSA", "TSOA"}, {"TSC", "TSOC"}, {"TSI", "TSIZ"}, {"TSP", "TSOP"},
    {"TSS", "TSSE"}, {"TST", "TSOT"}, {"TT1", "TIT1"}, {"TT2", "TIT2"}, {"TT3", "TIT3"}, {"TXT", "TEXT"},
    {"TXX", "TXXX"}, {"TYE", "TYER"}, {"UFI", "UFID"}, {"ULT", "USLT"}, {"WAF", "WOAF"}, {"WAR", "WOAR"},
    {"WAS", "WOAS"}, {"WCM", "WCOM"}, {"WCP", "WCOP"}, {"WPB", "WPUB"}, {"WXX", "WXXX"},
};
// clang-format on

// Other frames keep their names, followed by a zero, as some programs write them to later versions.
uint32_t IdOfVersion22(std::string_view name)
{
    for (const auto &names : Version22Names)
        if (name == names.Old)
            return frameId(names.New);
    return frameId(name) << 8;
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

bool MayLookLikeAudio(Bytes bytes)
{
    return (!bytes.empty() && bytes.back() == 0xFF) ||
           std::ranges::adjacent_find(bytes, [](uint8_t a, uint8_t b) { return a == 0xFF && b >= 0xE0; }) !=
               bytes.end();
}

XMem WithUnsynchronisation(Bytes bytes)
{
    XMem out;
    out.reserve(bytes.size() + bytes.size() / 64);
    for (size_t i = 0; i < bytes.size(); i++) {
        out.push_back(bytes[i]);
        if (bytes[i] == 0xFF && (i + 1 == bytes.size() || bytes[i + 1] == 0 || bytes[i + 1] >= 0xE0))
            out.push_back(0);
    }
    return out;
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
    bool HasName;   // false if it is damaged
};

// Some programs have copied frames of version 2.2 to later versions.
bool IsShortName(std::string_view name)
{
    return name.size() == 3 || name[3] == 0;
}

bool HasFrameName(Bytes bytes, int version)
{
    const std::string_view name = AsText(bytes).substr(0, version == 2 ? 3 : 4);
    const auto isNameLetter = [](char c) { return (c >= 'A' && c <= 'Z') || (c >= '0' && c <= '9'); };
    return name.size() == (version == 2 ? 3 : 4) && std::ranges::all_of(name.substr(0, 3), isNameLetter) &&
           (IsShortName(name) || name[3] == ' ' || isNameLetter(name[3]));
}

// A frame whose name has a wrong byte may start with a zero, too, but not with four. Some programs leave old
// bytes behind the first zeros.
bool IsPadding(Bytes bytes)
{
    return std::ranges::none_of(bytes.first(std::min<size_t>(bytes.size(), 4)), std::identity());
}

bool CanFollowFrame(Bytes bytes, int version)
{
    return IsPadding(bytes) || HasFrameName(bytes, version);
}

// Some programs store the sizes in the format of another version.
enum class Sizes { Plain, Syncsafe };

// Returns nothing if there are too few bytes for a header. The size may exceed the available data.
std::optional<FrameHeader> ParseFrameHeader(Bytes bytes, int version, Sizes sizes)
{
    FrameHeader header{0, version == 2 ? size_t(6) : HeaderSize, 0, 0, HasFrameName(bytes, version)};
    if (bytes.size() < header.Length)
        return {};
    const std::string_view name = AsText(bytes).substr(0, version == 2 ? 3 : 4);
    const bool isShort = version == 2 || (header.HasName && IsShortName(name));
    header.Id = isShort ? IdOfVersion22(name.substr(0, 3)) : frameId(name);
    if (version == 2) {
        header.Size = ReadBigEndian(&bytes[3], 3);
    } else {
        header.Size = sizes == Sizes::Syncsafe ? Syncsafe(bytes.subspan(4, 4)) : ReadBigEndian(&bytes[4]);
        header.Flags = ReadBigEndian<uint16_t>(&bytes[8]);
    }
    return header;
}

// Returns nothing if the bytes are not a frame, or if its size exceeds the available data. A frame with a
// damaged name is recognised by what follows it.
std::optional<FrameHeader> ReadFrameHeader(Bytes bytes, int version, Sizes sizes)
{
    const auto header = ParseFrameHeader(bytes, version, sizes);
    if (!header || header->Size > bytes.size() - header->Length)
        return {};
    const bool isFrame =
        header->HasName || (!IsPadding(bytes) && header->Size > 0 &&
                            CanFollowFrame(bytes.subspan(header->Length + header->Size), version));
    return isFrame ? header : std::nullopt;
}

// Any three letters can be the name of a frame of version 2.2.
bool HasKnownName(const FrameHeader &header)
{
    return (header.Id & 0xFF) != 0;
}

// Texts contain no frames. If one seems to, its size is too large, and it ends where the next frame begins.
// Returns nothing for other frames.
std::optional<FrameHeader> ReadHeaderOfTooLargeText(Bytes bytes, int version, Sizes sizes)
{
    const std::string_view name = AsText(bytes).substr(0, 3);
    const bool isText = name.starts_with('T') || name == "COM" || name == "USL" || name == "ULT";
    auto header = isText ? ParseFrameHeader(bytes, version, sizes) : std::nullopt;
    if (!header || !header->HasName)
        return {};
    const size_t end = std::min(bytes.size(), header->Length + header->Size);
    for (size_t at = header->Length + 1; at < end; at++) {
        const Bytes rest = bytes.subspan(at);
        const auto next = HasFrameName(rest, version) ? ReadFrameHeader(rest, version, sizes) : std::nullopt;
        if (next && HasKnownName(*next) && next->Size > 0 &&
            CanFollowFrame(rest.subspan(next->Length + next->Size), version)) {
            header->Size = static_cast<uint32_t>(at - header->Length);
            return header;
        }
    }
    return {};
}

// How the data of a frame are stored. The flags differ between the versions.
struct Storage {
    Storage(uint16_t flags, int version)
        : IsGrouped(flags & (version == 4 ? 0x40 : 0x20)), IsCompressed(flags & (version == 4 ? 0x08 : 0x80)),
          IsEncrypted(flags & (version == 4 ? 0x04 : 0x40)), IsUnsynchronised(version == 4 && (flags & 0x02)),
          HasLength(version == 4 ? flags & 0x01 : IsCompressed)
    {
    }
    bool IsGrouped, IsCompressed, IsEncrypted, IsUnsynchronised, HasLength;

    bool IsPlain() const
    {
        return !IsGrouped && !IsCompressed && !IsEncrypted && !IsUnsynchronised && !HasLength;
    }
};
constexpr uint16_t Unsynchronised24 = 0x0002, LengthGiven24 = 0x0001;

// The limit is for all frames of a tag together, and is lowered by the size.
std::optional<XMem> Decompress(Bytes bytes, uint32_t size, size_t &limit)
{
    constexpr size_t maxRatio = 1032;   // of this method
    if (size > maxRatio * bytes.size() || size > limit)
        return {};
    limit -= size;
    XMem plain(size);
    uLongf length = size;
    if (uncompress(plain.data(), &length, bytes.data(), bytes.size()) != Z_OK || length != size)
        return {};
    return plain;
}

std::optional<XMem> Decode(Bytes stored, const Storage &storage, int version, size_t &limit)
{
    const size_t lengthSize = storage.HasLength ? 4 : 0, groupSize = storage.IsGrouped ? 1 : 0;
    if (storage.IsEncrypted || stored.size() < lengthSize + groupSize)
        return {};
    const Bytes length = stored.subspan(version == 4 ? groupSize : 0, lengthSize);
    const Bytes body = stored.subspan(lengthSize + groupSize);
    XMem plain = storage.IsUnsynchronised ? WithoutUnsynchronisation(body) : XMem(body.begin(), body.end());
    if (!storage.IsCompressed)
        return plain;
    return storage.HasLength
               ? Decompress(plain, version == 4 ? Syncsafe(length) : ReadBigEndian(length.data()), limit)
               : std::nullopt;
}

frame MakeFrame(const FrameHeader &header, Bytes body, int version, size_t &decompressionLimit)
{
    frame made{.id = header.Id, .flags = header.Flags, .isNew = false};
    const Storage storage(header.Flags, version);
    if (storage.IsPlain() && header.HasName) {
        made.data.assign(body.begin(), body.end());
    } else {
        std::optional<XMem> data =
            header.HasName ? Decode(body, storage, version, decompressionLimit) : std::nullopt;
        made.opaque = !data;
        made.data = std::move(data).value_or(XMem());
        made.stored.assign(body.begin(), body.end());
    }
    if (version == 2 && made.id == frameId("APIC") && !TurnIntoVersion23Picture(made.data))
        made.id = frameId("PIC") << 8;
    return made;
}

// The frames of a tag if their sizes are in one of the two formats.
struct Reading {
    tag Tag;
    bool IsWhole = true;   // all sizes seem right, and only padding follows the frames
    size_t FrameCount = 0;
};

Reading ReadFrames(Bytes body, int version, Sizes sizes, bool isUnsynchronised = false)
{
    size_t decompressionLimit = 64 << 20;
    Reading reading{{version, {}, {}}};
    while (!IsPadding(body)) {
        auto header = ReadHeaderOfTooLargeText(body, version, sizes);
        reading.IsWhole &= !header;
        if (!header)
            header = ReadFrameHeader(body, version, sizes);
        if (!header) {
            reading.Tag.rest.assign(body.begin(), body.end());
            // A frame with a wrong size counts, too: it shows that the frames before it have the right ones.
            reading.FrameCount += HasFrameName(body, version);
            break;
        }
        if (isUnsynchronised)
            header->Flags |= Unsynchronised24;
        if (header->Size > 0) {
            reading.Tag.frames.push_back(
                MakeFrame(*header, body.subspan(header->Length, header->Size), version, decompressionLimit));
            reading.Tag.isDamaged |= reading.Tag.frames.back().opaque;
        }
        reading.FrameCount++;
        body = body.subspan(header->Length + header->Size);
    }
    reading.Tag.isDamaged |= !reading.Tag.rest.empty();
    reading.IsWhole &= std::ranges::none_of(body, std::identity());
    return reading;
}

// Returns the data after the frames and the padding.
Bytes SkipFrames(Bytes body, int version, Sizes sizes)
{
    while (const auto header = ReadFrameHeader(body, version, sizes)) {
        if (!header->HasName)   // may be audio
            break;
        body = body.subspan(header->Length + header->Size);
    }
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
    const auto endWith = [&](Sizes sizes) {
        const Bytes rest = SkipFrames(body, version, sizes);
        if (isShortened)
            return rest.empty() ? bytes.size() : 0;
        const bool hasFooter =
            (bytes[5] & Footer) && rest.size() >= HeaderSize && AsText(rest).starts_with("3DI");
        return bytes.size() - rest.size() + (hasFooter ? HeaderSize : 0);
    };
    return {endWith(version == 4 ? Sizes::Syncsafe : Sizes::Plain),
            endWith(version == 3 ? Sizes::Syncsafe : Sizes::Plain)};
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
    const Bytes body = bytes.subspan(HeaderSize, size);
    const auto read = [&](int readVersion, Sizes sizes) {
        XMem plain;
        Bytes frames = body;
        if (unsynchronised && version < 4)
            frames = plain = WithoutUnsynchronisation(body);
        if (extendedHeader)
            frames = SkipExtendedHeader(frames, readVersion);
        return ReadFrames(frames, readVersion, sizes, unsynchronised && readVersion == 4);
    };
    Reading reading = read(version, version == 4 ? Sizes::Syncsafe : Sizes::Plain);
    if (!reading.IsWhole && version > 2) {
        // A tag of version 2.4 with the sizes of version 2.3 also follows that in other ways.
        Reading other = read(3, version == 4 ? Sizes::Plain : Sizes::Syncsafe);
        if (other.FrameCount > reading.FrameCount ||
            (other.FrameCount == reading.FrameCount && other.IsWhole))
            reading = std::move(other);
    }
    markShiftJIS(reading.Tag.frames);
    return std::move(reading.Tag);
}

static void AppendFrame(XMem &out, const frame &item, int version, bool unsynchronises)
{
    Bytes data = item.stored.empty() ? item.data : item.stored;
    uint16_t flags = item.isNew ? 0 : item.flags;
    XMem safe;
    if (unsynchronises && !(flags & Unsynchronised24))
        safe = WithUnsynchronisation(data);
    if (safe.size() > data.size()) {
        if (item.stored.empty()) {
            XMem length;
            AppendSyncsafe(length, static_cast<uint32_t>(data.size()));
            safe.insert(safe.begin(), length.begin(), length.end());
            flags |= LengthGiven24;
        }
        flags |= Unsynchronised24;
        data = safe;
    }
    if (out.size() + data.size() >= SizeLimit)
        throw writeError();
    AppendBigEndian(out, item.id);
    if (version == 4)
        AppendSyncsafe(out, static_cast<uint32_t>(data.size()));
    else
        AppendBigEndian(out, data.size());
    AppendBigEndian(out, flags, 2);
    out.insert(out.end(), data.begin(), data.end());
}

XMem writeTag(const tag &parsed, const space &room)
{
    // Players without ID3v2 could mistake a picture for audio. Once one frame is protected from that, the
    // flag in the header says that all are.
    const bool unsynchronises =
        parsed.version == 4 && std::ranges::any_of(parsed.frames, [](const frame &item) {
            return item.isNew ? MayLookLikeAudio(item.data) : (item.flags & Unsynchronised24) != 0;
        });
    XMem out = {'I', 'D', '3', static_cast<uint8_t>(parsed.version), 0, 0, 0, 0, 0, 0};
    size_t size = out.size() + parsed.rest.size();
    for (const frame &item : parsed.frames)
        size += HeaderSize + item.data.size();
    // A buffer that grows would need the memory of large pictures several times.
    out.reserve(std::max(room.available, size + room.padding) + room.alignment);
    if (unsynchronises)
        out[5] = UnsynchronisedTag;
    for (const frame &item : parsed.frames)
        AppendFrame(out, item, parsed.version, unsynchronises);
    out.insert(out.end(), parsed.rest.begin(), parsed.rest.end());

    const bool stays =
        room.available >= out.size() && room.available - out.size() <= std::max(room.maxFree, room.padding);
    const size_t total = stays ? room.available : out.size() + std::min<size_t>(room.padding, 2048);
    if (room.isAtEnd) {
        out[5] |= Footer;
        out.resize(out.size() + HeaderSize);
    } else {
        out.resize((total + room.alignment - 1) / room.alignment * room.alignment);
    }
    setTagSize(out);
    if (room.isAtEnd) {
        const auto footer = std::copy_n(out.begin(), HeaderSize, out.end() - HeaderSize) - HeaderSize;
        std::ranges::copy(std::string_view("3DI"), footer);
    }
    return out;
}

bool removeFrames(tag &parsed, uint32_t id)
{
    return std::erase_if(parsed.frames, [id](const frame &item) { return item.id == id; }) > 0;
}

void sortPictures(tag &parsed)
{
    const auto place = [](const frame &item) {
        if ((item.id & 0xFF) == 0)   // some programs read no further than such a name
            return 3;
        if (item.id != frameId("APIC"))
            return 0;
        const auto info = pictureInfo(item);
        return info && info->type == 3 ? 1 : 2;
    };
    std::ranges::stable_sort(parsed.frames, {}, place);
}

}   // namespace id3parser
