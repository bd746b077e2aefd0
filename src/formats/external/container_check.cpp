#include "formats/external/container_check.h"

#include "core/byte_order.h"
#include "core/text/text_tools.h"
#include "formats/external/asf_objects.h"
#include "formats/external/buffered_file.h"
#include "tags/id3/frames.h"
#include "tags/matroska/element_ids.h"
#include "tags/matroska/segment.h"

#include <algorithm>
#include <cstring>
#include <map>
#include <optional>
#include <set>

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

constexpr EBML::ID FirstOfSegment = 0x10000000;   // the children of the segment have IDs of four bytes

bool IsChildOfSegment(EBML::ID id)
{
    return id >= FirstOfSegment || id == EBML::Void || id == EBML::CRC32;
}

// With a wrong size, an unused element covers those that follow it.
bool HidesCluster(const EBML::Reader &reader, const EBML::Element &element)
{
    if (element.Id != EBML::Void || element.Size() > EBML::MaxReadSize)
        return element.Id == EBML::Void;
    constexpr std::string_view cluster = "\x1F\x43\xB6\x75";
    return AsText(reader.ReadBinary(element)).find(cluster) != std::string_view::npos;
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
    for (int64_t position = cluster.DataStart; position < cluster.End;) {
        const EBML::Element child = reader.ElementAt(position, cluster.End);
        if (cluster.IsSizeUnknown && child.Id >= FirstOfSegment)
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
    const EBML::Element segment = Matroska::FindSegment(reader);
    for (int64_t position = segment.DataStart; position < segment.End;) {
        const EBML::Element child = reader.ElementAt(position, segment.End);
        if (!IsChildOfSegment(child.Id) || child.IsTruncated || HasWrongChecksum(reader, child) ||
            HidesCluster(reader, child))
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

// After the header comes the data object with packets of one size, which all begin with the same error
// correction flags.
bool HasDamagedASFPackets(XMediaFile &file)
{
    constexpr int64_t packetSizeOffset = 92, dataHeaderSize = 50;
    constexpr size_t sizeOffset = ASF::GUIDSize;
    int64_t packetSize = 0;
    uint8_t head[10];
    const int64_t begin =
        file.ReadAt(0, head, sizeof head) ? static_cast<int64_t>(id3parser::tagSize(head)) : 0;
    const int64_t dataStart = ASF::ForEachObject(file, begin, [&](std::string_view id, int64_t offset) {
        uint8_t size[4];
        if (id == ASF::FileProperties && file.ReadAt(offset + packetSizeOffset, size, sizeof size))
            packetSize = ReadLittleEndian(size);
    });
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

// The file consists of chunks that begin with an identifier and their size. The data chunk states the number
// of its packets, which begin with their version and size.
bool HasDamagedRealPackets(XMediaFile &file)
{
    constexpr size_t chunkHeaderSize = 10, dataHeaderSize = 18, packetHeaderSize = 12;
    BufferedFile input(file);
    int64_t position = 0;
    std::span<const uint8_t> header = input.At(0, dataHeaderSize);
    if (!AsText(header).starts_with(".RMF"))
        return false;
    std::set<uint32_t> streams;
    while (header.size() == dataHeaderSize && !AsText(header).starts_with("DATA")) {
        if (AsText(header).starts_with("MDPR"))
            streams.insert(ReadBigEndian(&header[chunkHeaderSize], 2));
        position += std::max<int64_t>(ReadBigEndian(&header[4]), chunkHeaderSize);
        header = input.At(position, dataHeaderSize);
    }
    if (header.size() < dataHeaderSize)
        return true;
    const uint32_t packets = ReadBigEndian(&header[chunkHeaderSize]);   // 0 in recordings of broadcasts
    position += dataHeaderSize;
    for (uint32_t i = 0; packets == 0 ? position < file.GetSize() : i < packets; ++i) {
        const std::span<const uint8_t> packet = input.At(position, packetHeaderSize);
        if (packet.size() < packetHeaderSize || ReadBigEndian(&packet[0], 2) > 1)
            return true;
        const auto size = ReadBigEndian<int64_t>(&packet[2], 2);
        if (!streams.contains(ReadBigEndian(&packet[4], 2)))
            return true;
        if (size < std::ssize(packet) || position + size > file.GetSize())
            return true;
        position += size;
    }
    return false;
}

// Each packet has a sync byte, and a counter of four bits for the packets of its stream that contain data
// (ISO 13818-1, 2.4.3). If files were joined, the counters begin again after the first packet is repeated.
bool HasDamagedTransportPackets(XMediaFile &file, int64_t end)
{
    constexpr size_t size = 188;
    constexpr uint8_t sync = 0x47, hasError = 0x80, hasData = 0x10, hasAdaptation = 0x20,
                      isDiscontinuous = 0x80;
    constexpr uint32_t streamMask = 0x1FFF;   // also the number of packets without contents
    BufferedFile input(file);
    struct Counter {
        uint8_t First, Last;
        bool MayRestart;
    };
    std::map<uint32_t, Counter> counters;
    const std::span<const uint8_t> start = input.At(0, size + 1);
    if (start.size() <= size || start[0] != sync || start[size] != sync)
        return false;   // there are variants with larger packets
    const XMem first(start.begin(), start.end() - 1);
    for (int64_t position = 0; position < end; position += size) {
        const std::span<const uint8_t> packet = input.At(position, size);
        if (packet.size() < size || packet[0] != sync || packet[1] & hasError)
            return true;
        if (std::ranges::equal(packet, first))
            for (auto &[stream, counter] : counters)
                counter.MayRestart = true;
        const uint32_t stream = ReadBigEndian(&packet[1], 2) & streamMask;
        if (stream == streamMask || !(packet[3] & hasData))
            continue;
        const uint8_t number = packet[3] & 15;
        Counter &counter = counters.try_emplace(stream, Counter{number, number, true}).first->second;
        const bool mayJump = (counter.MayRestart && number == counter.First) ||
                             ((packet[3] & hasAdaptation) && packet[4] > 0 && (packet[5] & isDiscontinuous));
        // A packet may be sent twice.
        if (!mayJump && number != counter.Last && number != (counter.Last + 1) % 16)
            return true;
        counter.Last = number;
        counter.MayRestart = false;
    }
    return false;
}

// The file consists of units that begin with their size. Each lasts 40 frames at 44.1 or 48 kHz, and more at
// multiples of these rates.
int64_t CountMLPFrames(XMediaFile &file, int64_t end, int64_t sampleRate)
{
    constexpr size_t headerSize = 4, id3HeaderSize = 10;
    const int64_t unitFrames = 40 * sampleRate / (sampleRate % 44100 == 0 ? 44100 : 48000);
    BufferedFile input(file);
    int64_t frames = 0;
    const auto start = static_cast<int64_t>(id3parser::tagSize(input.At(0, id3HeaderSize)));
    for (int64_t position = start; position < end; frames += unitFrames) {
        const std::span<const uint8_t> header = input.At(position, headerSize);
        const uint32_t words = header.size() < headerSize ? 0 : ReadBigEndian(header.data(), 2) & 0x0FFF;
        if (words == 0)
            break;
        position += 2 * int64_t{words};
    }
    return frames;
}
