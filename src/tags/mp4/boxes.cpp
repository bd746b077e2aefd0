/*
 * Walks through consecutive MP4 boxes in a file or in memory, and fills in the sizes of new ones.
 * Next advances only past a valid header, and the functions for children build on it. StoreSize
 * completes a box after its content is written.
 */
#include "tags/mp4/boxes.h"

namespace lib4pm
{

XStr AtomTypeToText(uint32_t type)
{
    std::wstring text;
    for (int shift = 24; shift >= 0; shift -= 8)
        text += static_cast<wchar_t>(type >> shift & 0xFF);
    return text;
}

static bool IsPlainType(uint32_t type)
{
    return type >> 24 >= ' ' && (type >> 16 & 0xFF) >= ' ' && (type >> 8 & 0xFF) >= ' ' &&
           (type & 0xFF) >= ' ';
}

bool BoxWalker::Next(Box &box)
{
    const uint64_t left = end_ - at_;
    uint8_t header[16];
    stream_reader_mem fields({header, reader_.read(at_, header, std::min<uint64_t>(left, sizeof(header)))});
    if (fields.Left() < 8)
        return false;

    uint64_t size = fields.ReadU32BE();
    // An ID3v1 tag begins with "TAG", which would be read as a size of over 1.4 GB.
    const bool isID3v1 = size >> 8 == "TAG"_box;
    box = {.Type = fields.ReadU32BE(), .Start = at_, .HeaderSize = 8, .OpenEnded = size == 0};
    if (!anyType_ && !IsPlainType(box.Type))
        return false;
    if (size == 1) {
        if (fields.Left() < 8)
            return false;
        size = fields.ReadU64BE();
        box.HeaderSize = 16;
    } else if (size == 0) {
        size = left;
    }
    box.Truncated = size > left;
    // The size includes the header, so a smaller one is invalid. This also guarantees that each
    // step moves forward.
    if (size < box.HeaderSize || (box.Truncated && isID3v1))
        return false;
    box.Size = std::min(size, left);
    at_ += box.Size;
    return true;
}

ByteView FindChild(ByteView parent, uint32_t type)
{
    memory_reader reader(parent);
    BoxWalker walker(reader, 0, parent.size());
    for (Box child; walker.Next(child);)
        if (child.Type == type)
            return PayloadOf(parent, child);
    return {};
}

uint64_t StartOfMetaChildren(file_reader &reader, const Box &meta)
{
    // If there are version and flags, the size of the first child is at the position of its type.
    Box first;
    // With version and flags, a first child of 33 bytes puts 00 00 00 21 where the type is
    // expected, and Next rejects control characters.
    const bool hasVersion = !BoxWalker(reader, meta.PayloadStart(), meta.End()).Next(first);
    return std::min(meta.PayloadStart() + (hasVersion ? 4 : 0), meta.End());
}

ByteView ChildrenOfMeta(ByteView parent, const Box &meta)
{
    memory_reader reader(parent);
    const uint64_t start = StartOfMetaChildren(reader, meta);
    return parent.subspan(start, meta.End() - start);
}

void membuffer::StoreSize(size_t start)
{
    // Includes the 8 bytes of the header, whose first 4 were reserved by WriteBox.
    const size_t size = Bytes.size() - start;
    if (size > UINT32_MAX)
        throw exception_overflow();
    for (size_t byte = 0; byte < 4; ++byte)
        Bytes[start + byte] = static_cast<uint8_t>(size >> (24 - 8 * byte));
}

}   // namespace lib4pm
