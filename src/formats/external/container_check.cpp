#include "formats/external/container_check.h"

#include "core/byte_order.h"
#include "tags/matroska/element_ids.h"

#include <algorithm>
#include <cstring>
#include <optional>

#include <zlib.h>

namespace
{

// A checksum is the first child, and covers its siblings (RFC 8794, 11.3.1).
bool HasWrongChecksum(const EBML::Reader &reader, const EBML::Element &element)
{
    const auto first = reader.TryElementAt(element.DataStart, element.End);
    if (!first || first->Id != EBML::CRC32 || first->DataSize() != 4 || element.Size() > EBML::MaxReadSize)
        return false;
    const XMem stored = reader.ReadBinary(*first), data = reader.ReadBytes(first->End, element.End);
    return crc32(0, data.data(), static_cast<uInt>(data.size())) != ReadLittleEndian(stored.data());
}

bool IsClusterChild(EBML::ID id)
{
    using namespace Matroska::Id;
    constexpr EBML::ID ids[] = {Timestamp,    SimpleBlock,    BlockGroup, PrevSize,   Position,
                                SilentTracks, EncryptedBlock, EBML::Void, EBML::CRC32};
    return std::ranges::count(ids, id) > 0;
}

// Returns the end of the cluster, or nothing if there is anything else between its blocks.
std::optional<int64_t> FindIntactEnd(const EBML::Reader &reader, const EBML::Element &cluster)
{
    constexpr EBML::ID firstOfSegment = 0x10000000;   // the children of the segment have IDs of four bytes
    for (int64_t position = cluster.DataStart; position < cluster.End;) {
        const EBML::Element child = reader.ElementAt(position, cluster.End);
        if (cluster.IsSizeUnknown && child.Id >= firstOfSegment)
            return position;
        if (child.IsTruncated || !IsClusterChild(child.Id))
            return std::nullopt;
        position = child.End;
    }
    return cluster.End;
}

}   // namespace

bool HasDamagedClusters(const XStr &matroskaPath, bool checkBlocks)
try {
    XFile file;
    if (!file.OpenReadMedia(matroskaPath))
        return false;
    const EBML::Reader reader(file, EBML::Reader::TruncatedChildren::Accept);
    EBML::Element segment = reader.ElementAt(0, file.GetSize());
    while (segment.Id != Matroska::Id::Segment)
        segment = reader.ElementAt(segment.End, file.GetSize());
    for (int64_t position = segment.DataStart; position < segment.End;) {
        const EBML::Element child = reader.ElementAt(position, segment.End);
        if (child.IsTruncated || HasWrongChecksum(reader, child))
            return true;
        const bool hasBlocks = checkBlocks && child.Id == Matroska::Id::Cluster;
        const std::optional<int64_t> end = hasBlocks ? FindIntactEnd(reader, child) : child.End;
        if (!end)
            return true;
        position = *end;
    }
    return segment.IsTruncated;
} catch (const EBML::ParseError &) {
    return true;
}

// The header object holds a list of objects. After it comes the data object with packets of one size, which
// all begin with the same error correction flags.
bool HasDamagedASFPackets(XMediaFile &file)
{
    constexpr uint8_t fileProperties[] = {0xA1, 0xDC, 0xAB, 0x8C, 0x47, 0xA9, 0xCF, 0x11,
                                          0x8E, 0xE4, 0x00, 0xC0, 0x0C, 0x20, 0x53, 0x65};
    constexpr int64_t headerSize = 30, sizeOffset = 16, packetSizeOffset = 92, dataHeaderSize = 50;
    uint8_t head[24];
    if (!file.ReadAt(0, head, sizeof head))
        return false;
    const int64_t dataStart = ReadLittleEndian(&head[sizeOffset]);
    int64_t packetSize = 0;
    for (int64_t at = headerSize; at < dataStart && file.ReadAt(at, head, sizeof head);) {
        uint8_t size[4];
        if (std::memcmp(head, fileProperties, sizeof fileProperties) == 0 &&
            file.ReadAt(at + packetSizeOffset, size, sizeof size))
            packetSize = ReadLittleEndian(size);
        at += std::max<int64_t>(ReadLittleEndian(&head[sizeOffset]), sizeof head);
    }
    uint8_t data[24], first[3], flags[3];
    constexpr uint8_t hasFlags = 0x80;
    const int64_t start = dataStart + dataHeaderSize;
    if (packetSize == 0 || !file.ReadAt(dataStart, data, sizeof data) ||
        !file.ReadAt(start, first, sizeof first) || !(first[0] & hasFlags))
        return false;
    const int64_t end = std::min(file.GetSize(), dataStart + int64_t{ReadLittleEndian(&data[sizeOffset])});
    for (int64_t at = start; at + packetSize <= end; at += packetSize)
        if (!file.ReadAt(at, flags, sizeof flags) || std::memcmp(first, flags, sizeof flags) != 0)
            return true;
    return false;
}
