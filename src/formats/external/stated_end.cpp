#include "formats/external/stated_end.h"

#include "core/byte_order.h"
#include "engine/bases/trailing_audio.h"
#include "formats/external/asf_objects.h"
#include "tags/ape/apev2.h"
#include "tags/id3/frames.h"
#include "tags/matroska/element_ids.h"
#include "tags/matroska/segment.h"

#include <algorithm>
#include <array>
#include <string>

namespace
{

using Head = std::array<uint8_t, 24>;

constexpr std::string_view TrueAudio = "TTA1", AU = ".snd", Voice = "Creative Voice File";

constexpr int64_t BytesHiddenBySox = 8;

// The header is followed by the sizes of all frames, a checksum, and the frames.
std::optional<StatedEnd> EndOfTrueAudio(XMediaFile &file, int64_t start, const Head &head)
{
    constexpr int64_t headerSize = 22, maxFrames = 1 << 20;
    const int64_t frameLength = int64_t{ReadLittleEndian(&head[10])} * 256 / 245;
    const int64_t frames = frameLength ? (ReadLittleEndian(&head[14]) + frameLength - 1) / frameLength : 0;
    if (frames == 0 || frames > maxFrames)
        return {};
    XMem sizes(static_cast<size_t>(frames) * 4);
    if (!file.ReadAt(start + headerSize, sizes.data(), sizes.size()))
        return {};
    int64_t end = start + headerSize + std::ssize(sizes) + 4;
    for (size_t at = 0; at < sizes.size(); at += 4)
        end += ReadLittleEndian(&sizes[at]);
    return StatedEnd{end, TrueAudio};
}

// The header object is followed by the data object. Each begins with its identifier and its size.
std::optional<StatedEnd> EndOfASF(XMediaFile &file, int64_t start, const Head &head)
{
    constexpr size_t sizeOffset = 16;
    constexpr uint64_t sizeWithoutPackets = 50;   // recordings of broadcasts state this size, too
    const int64_t dataStart = start + ReadLittleEndian(&head[sizeOffset]);
    Head data;
    if (!file.ReadAt(dataStart, data.data(), data.size()))
        return {};
    const auto size = ReadLittleEndian<uint64_t>(&data[sizeOffset]);
    if (size <= sizeWithoutPackets || size > INT64_MAX / 2)
        return {};
    return StatedEnd{dataStart + static_cast<int64_t>(size), ASF::Header};
}

std::optional<StatedEnd> EndOfAU(int64_t start, const Head &head)
{
    const uint32_t size = ReadBigEndian(&head[8]);
    if (size == 0 || size == UINT32_MAX)
        return {};
    return StatedEnd{start + ReadBigEndian(&head[4]) + size, {}};
}

// sox states blocks of 16-bit samples too short by 8 bytes. The file ends with a zero after them.
bool HidesSamples(XMediaFile &file, const uint8_t *block, int64_t blockEnd)
{
    constexpr uint8_t withFormat = 9;
    return block[0] == withFormat &&
           blockEnd + BytesHiddenBySox + 1 == file.GetSize() - TagAPEv2(file).TrailingTagSize();
}

// The file consists of blocks that begin with their type and size. A block of type 0 marks the end. If
// more zeros follow, they replace audio.
std::optional<StatedEnd> EndOfVoice(XMediaFile &file, int64_t start, const Head &head)
{
    uint8_t block[4];
    int64_t at = start + ReadLittleEndian(&head[20], 2);
    while (file.ReadAt(at, block, sizeof block) && block[0] != 0) {
        at += std::ssize(block) + ReadLittleEndian(block + 1, 3);
        if (HidesSamples(file, block, at))
            return StatedEnd{at + BytesHiddenBySox, {}, BytesHiddenBySox};
    }
    uint8_t rest[16];
    const bool isZeroed =
        file.ReadAt(at, rest, sizeof rest) && std::ranges::count(rest, 0) == std::ssize(rest);
    return StatedEnd{isZeroed ? INT64_MAX : at + 1, {}};
}

bool HasMLPSync(std::string_view unit)
{
    return unit.size() >= 8 &&
           (unit.substr(4, 4) == "\xF8\x72\x6F\xBB" || unit.substr(4, 4) == "\xF8\x72\x6F\xBA");
}

// The file consists of units of at most 8 KB, which begin with their size. At least one in 128 has a sync
// word after the size. Finds the last sync word and continues from there to the end of the last unit.
std::optional<StatedEnd> EndOfMLP(XMediaFile &file)
{
    constexpr int64_t maxDistance = 128 * 8192;
    constexpr size_t minUnitSize = 4;
    const int64_t size = file.GetSize() - TagAPEv2(file).TrailingTagSize(),
                  start = std::max<int64_t>(size - maxDistance, 0);
    std::string bytes(static_cast<size_t>(size - start), 0);
    if (!file.ReadAt(start, bytes.data(), bytes.size()))
        return {};
    size_t at = bytes.size();
    while (at > 0 && !HasMLPSync(std::string_view(bytes).substr(at)))
        --at;
    while (at + minUnitSize <= bytes.size()) {
        const size_t words = (bytes[at] & 0x0F) << 8 | static_cast<uint8_t>(bytes[at + 1]);
        if (words == 0)
            return StatedEnd{INT64_MAX, {}};   // zeros replace audio
        at += words * 2;
    }
    return StatedEnd{start + static_cast<int64_t>(at), {}};
}

// If there is more than tags after the segment, its size is wrong, and ffmpeg reads on.
std::optional<StatedEnd> EndOfMatroska(XMediaFile &input)
try {
    XFile file;
    if (!file.OpenReadMedia(input.Source()))
        return {};
    const EBML::Reader reader(file, EBML::Reader::TruncatedChildren::Accept);
    const EBML::Element segment = Matroska::FindSegment(reader);
    if (segment.IsTruncated || segment.IsSizeUnknown || !HasOnlyTagsAfter(input, segment.End))
        return {};
    return StatedEnd{segment.End, {}};
} catch (const EBML::ParseError &) {
    return {};
}

}   // namespace

std::optional<StatedEnd> FindStatedEnd(XMediaFile &file)
{
    Head head;
    if (!file.IsOpen() || !file.ReadAt(0, head.data(), head.size()))
        return {};
    const auto start = static_cast<int64_t>(id3parser::tagSize(head));
    if (start > 0 && !file.ReadAt(start, head.data(), head.size()))
        return {};
    const std::string_view bytes(reinterpret_cast<const char *>(head.data()), head.size());
    if (bytes.starts_with(TrueAudio))
        return EndOfTrueAudio(file, start, head);
    if (bytes.starts_with(ASF::Header))
        return EndOfASF(file, start, head);
    if (ReadBigEndian(head.data()) == Matroska::Id::Header && !file.IsRemote())
        return EndOfMatroska(file);
    if (HasMLPSync(bytes))
        return EndOfMLP(file);
    if (bytes.starts_with(Voice))
        return EndOfVoice(file, start, head);
    return bytes.starts_with(AU) ? EndOfAU(start, head) : std::nullopt;
}
