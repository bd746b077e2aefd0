/*
 * Parses the structure of a CAF file in the constructor, which either completes or throws. It
 * first lists all chunks up to the end of the file or the tags appended to it, then looks up the
 * format, channel layout, information and packet table in that list. ReadDescription must run
 * before the layout and the frame count, which depend on FormatId and Format. Sizes from the file
 * are limited before memory is allocated for them.
 */
#include "formats/caf/handler.h"

#include "core/byte_order.h"
#include "engine/bases/trailing_audio.h"

#include <algorithm>
#include <bit>
#include <stdexcept>

namespace
{

// Four bytes of type, then version and flags, which are not checked.
constexpr int64_t FileHeaderSize = 8;
// In a damaged file, a range of zeros looks like many empty chunks, which could exhaust the memory.
constexpr size_t MaxChunks = 10000;

// Ids are either in lower case or in capitals.
bool ChunkIdIs(std::string_view stored, std::string_view id)
{
    // Accepts "info" and "INFO", but not "Info".
    return stored == id || stored == XStr::FromAnsi(id).Upper().ToAnsi();
}

// Returns exactly count bytes or throws. An information chunk of more than 64 MB therefore makes
// the whole file fail, not just its tags.
XMem ReadBytes(XMediaFile &file, int64_t offset, int64_t count)
{
    constexpr int64_t maxSize = 64 << 20;
    XMem bytes(static_cast<size_t>(std::min(count, maxSize)));
    if (count > maxSize || !file.ReadAt(offset, bytes.data(), bytes.size()))
        throw std::runtime_error("File error reading chunk.");
    return bytes;
}

}   // namespace

clCAFHandler::clCAFHandler(XMediaFile &file)
{
    // Some programs append tags to any file.
    const int64_t end = file.GetSize() - SizeOfTagsAtEnd(file);
    if (end < FileHeaderSize)
        throw std::runtime_error(end ? "Error: File too small for CAF." : "Invalid CAF File.");
    const XMem type = ReadBytes(file, 0, 4);
    if (const std::string id(type.begin(), type.end()); !ChunkIdIs(id, "caff"))
        throw std::runtime_error("Error first chunk unknown: " + XStr::FromAnsi(id).ToUTF8());

    int64_t at = FileHeaderSize;
    // Each chunk starts where the last one ends. A rest of 1 to 11 bytes is too short for a
    // header, so it ends the loop and leaves "at" before the end.
    for (; end - at >= STCAFChunk::HeaderSize; at = Chunks.back().End()) {
        const XMem header = ReadBytes(file, at, STCAFChunk::HeaderSize);
        // Signed, so that the stored size of an open chunk reads as -1. Other negative sizes are
        // refused below, since they would move "at" backwards.
        const auto size = static_cast<int64_t>(ReadBigEndian<uint64_t>(&header[4]));
        const int64_t remaining = end - at - STCAFChunk::HeaderSize;
        if (Chunks.size() == MaxChunks)
            throw std::runtime_error("Invalid CAF File.");
        if (size < -1)
            throw std::runtime_error("Error Chunk has minus size.");
        // Set anew for each chunk, but only the last can set it to true: with 100 bytes remaining,
        // a stated size of 150 is stored as 100, which ends the loop.
        IsTruncated = size > remaining;
        Chunks.push_back({{header.begin(), header.begin() + 4},
                          at,
                          size < 0 ? remaining : std::min(size, remaining),
                          size < 0});
    }
    // The position alone is not enough, because a truncated chunk was cut to end exactly there as
    // well.
    IsIntact = at == end && !IsTruncated;

    const auto body = [&](const STCAFChunk &chunk, int64_t count) {
        return ReadBytes(file, chunk.Offset + STCAFChunk::HeaderSize, count);
    };
    const STCAFChunk *const description = FindChunk("desc");
    if (!description || description->Size < 32)
        throw std::runtime_error("Invalid CAF File.");
    const XMem format = body(*description, 32);
    ReadDescription(format);
    // The layout is used to sort decoded channels, and only PCM is decoded.
    if (const STCAFChunk *const layout = FindChunk("chan"); layout && FormatId == "lpcm") {
        Layout = ChannelLayout(body(*layout, std::min<int64_t>(layout->Size, ChannelLayout::MaxSize)),
                               Format->nChannels);
        Layout.Describe(Format);
    }
    if (const STCAFChunk *const info = FindChunk("info"))
        ParseInfoChunk(body(*info, info->Size));
    constexpr int64_t packetTableHeader = 24, framesOffset = 8;
    if (const STCAFChunk *const packets = FindChunk("pakt"); packets && packets->Size >= packetTableHeader) {
        // The header of the packet table has the number of packets, then the valid frames at
        // offset 8. The limit also catches values with the highest bit set, which would become
        // negative.
        const auto frames = ReadBigEndian<uint64_t>(&body(*packets, packetTableHeader)[framesOffset]);
        Frames = static_cast<int64_t>(std::min(frames, uint64_t{1} << 48));
    } else if (const uint32_t packetBytes = ReadBigEndian(&format[16]);
               packetBytes > 0 && FindChunk("data")) {
        // Without a usable packet table, packets of constant size give the count: a data chunk of
        // 3404 bytes with 34 bytes and 64 frames per packet has 3400 / 34 * 64 = 6400 frames. An
        // incomplete packet is not counted.
        constexpr int64_t editCount = 4;   // precedes the audio
        const uint32_t packetFrames = std::min(ReadBigEndian(&format[20]), 1u << 16);
        Frames = std::max<int64_t>(FindChunk("data")->Size - editCount, 0) / packetBytes * packetFrames;
    }
}

// Returns the first chunk with this id. The pointer refers into Chunks, so it is valid only while
// that list is unchanged.
const STCAFChunk *clCAFHandler::FindChunk(std::string_view id) const
{
    const auto found =
        std::ranges::find_if(Chunks, [&](const STCAFChunk &chunk) { return ChunkIdIs(chunk.Id, id); });
    return found == Chunks.end() ? nullptr : &*found;
}

// Needs the first 32 bytes of the format chunk, which the constructor has checked.
void clCAFHandler::ReadDescription(const XMem &body)
{
    enum { IsFloat = 1, IsLittle = 2 };
    const auto rate = std::bit_cast<double>(ReadBigEndian<uint64_t>(&body[0]));
    const uint32_t flags = ReadBigEndian(&body[12]), packetBytes = ReadBigEndian(&body[16]);
    const uint32_t channels = ReadBigEndian(&body[24]), bits = ReadBigEndian(&body[28]);
    FormatId.assign(body.begin() + 8, body.begin() + 12);
    const bool isPCM = FormatId == "lpcm";
    // The negated range also refuses a rate that is not a number, for which each comparison is
    // false. Zero channels are refused before the divisions by them, and PCM needs whole bytes per
    // channel that can hold the stated bits.
    if (!(rate >= 1 && rate < 1e8) || channels == 0 || channels > 256 || bits > 64 ||
        (isPCM && (bits == 0 || packetBytes % channels || packetBytes / channels * uint64_t{8} < bits ||
                   packetBytes / channels > 8)))
        throw std::runtime_error("Invalid CAF File.");
    // PCM may have unused bits: 8 bytes per packet and 2 channels give 32 stored bits, of which 24
    // may be valid. Compressed formats may state 0 bits and then count as 16.
    const uint32_t storedBits = isPCM ? packetBytes / channels * 8 : bits ? bits : 16;
    Format.SetPCM(static_cast<uint16_t>(channels), static_cast<uint32_t>(rate),
                  static_cast<uint16_t>(storedBits));
    if (isPCM && flags & IsFloat)
        Format.SetFormatTag(FormatTag::Float);
    else if (isPCM)
        Format.SetValidBits(static_cast<uint16_t>(bits), static_cast<uint16_t>(storedBits));
    IsLittleEndian = flags & IsLittle;
}

// The chunk has the number of entries, then their keys and values as zero-terminated UTF-8 texts.
void clCAFHandler::ParseInfoChunk(const XMem &body)
{
    // Too short for the number of entries, so the file counts as having none.
    if (body.size() < 4)
        return;
    std::string_view rest(reinterpret_cast<const char *>(body.data()) + 4, body.size() - 4);
    const auto take = [&] {
        const std::string_view text = rest.substr(0, rest.find('\0'));
        // A last text without its zero ends with the chunk. The minimum keeps the removal within
        // the remaining bytes.
        rest.remove_prefix(std::min(text.size() + 1, rest.size()));
        return PathFromOS(text);   // preserves invalid UTF-8, so that an edit can write it back
    };
    // Ends at the stated count, so zeros used as padding do not become entries, or at the end of
    // the bytes if the count is too high.
    for (uint32_t count = ReadBigEndian(body.data()); count > 0 && !rest.empty(); --count) {
        // The value is taken even if the key is empty, so that the following pairs stay aligned.
        const XStr key = take(), value = take();
        if (!key.IsEmpty())
            InfoEntries.Add(key, value);
    }
}
