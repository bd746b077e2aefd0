/*
 * Translates between the headers in a file and the ids and content lengths used in memory,
 * following the layout's field widths, byte order and size convention.
 */
#include "formats/chunks/chunk_layout.h"

#include "core/byte_order.h"

#include <algorithm>

static std::string Flip(std::string_view name, char first, char last)
{
    std::string result(name);
    for (char &c : result)
        if (c >= first && c <= last)
            c ^= 'a' ^ 'A';
    return result;
}

bool ChunkLayout::IsId(const std::string &id, std::string_view name) const
{
    return id == MakeId(Flip(name, 'a', 'z')) || id == MakeId(Flip(name, 'A', 'Z'));
}

std::string ChunkLayout::ReadId(const uint8_t *header) const
{
    return {reinterpret_cast<const char *>(header), IdBytes};
}

uint64_t ChunkLayout::ReadLength(const uint8_t *header) const
{
    const auto read = BigEndian ? ReadBigEndian<uint64_t> : ReadLittleEndian<uint64_t>;
    const uint64_t size = read(header + IdBytes, SizeBytes);
    if (!SizesCountHeaders)
        return size;
    // Subtracting from a size smaller than the header would wrap. With 8 header bytes, 30 means 22
    // bytes of contents, and 5 is invalid.
    return size < HeaderBytes() ? UINT64_MAX : size - HeaderBytes();
}

void ChunkLayout::AppendHeader(XMem &bytes, const std::string &id, uint64_t length) const
{
    // A length out of range is clamped rather than cut to its low bits: 5 GiB becomes 0xFFFFFFFF
    // in four-byte sizes that exclude headers.
    const uint64_t size = std::min(length, MaxLength()) + (SizesCountHeaders ? HeaderBytes() : 0);
    bytes.insert(bytes.end(), id.begin(), id.end());
    (BigEndian ? AppendBigEndian : AppendLittleEndian)(bytes, size, SizeBytes);
}
