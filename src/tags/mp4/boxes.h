#pragma once

#include "core/byte_order.h"
#include "core/text/text.h"
#include "tags/mp4/readers.h"

#include <algorithm>
#include <bit>

namespace lib4pm
{

// Returns the type of a box as a number, with the first character in the highest byte. Write © as \251.
// Not consteval: clang 14 fails to link such functions if a template calls them.
constexpr uint32_t operator""_box(const char *text, size_t length)
{
    uint32_t type = 0;
    for (size_t index = 0; index < length; ++index)
        type = type << 8 | static_cast<uint8_t>(text[index]);
    return type;
}

XStr AtomTypeToText(uint32_t type);

// Whether a type is this one with a wrong bit. The box would seem to be of an unknown type.
constexpr bool IsDamagedType(uint32_t type, uint32_t original)
{
    return std::has_single_bit(type ^ original);
}

// An MP4 box (also called atom): a header with size and type, followed by the payload.
struct Box {
    uint32_t Type = 0;
    uint64_t Start = 0;
    uint64_t HeaderSize = 0;
    uint64_t Size = 0;        // includes the header; limited to the available bytes
    bool Truncated = false;   // the stated size exceeds the available bytes
    bool OpenEnded = false;   // no size is stated: the box extends to the end

    uint64_t PayloadStart() const { return Start + HeaderSize; }
    uint64_t PayloadSize() const { return Size - HeaderSize; }
    uint64_t End() const { return Start + Size; }
};

// Returns the payload of a box in memory.
inline ByteView PayloadOf(ByteView parent, const Box &box)
{
    return parent.subspan(box.PayloadStart(), box.PayloadSize());
}

inline ByteView BytesOf(ByteView parent, const Box &box)
{
    return parent.subspan(box.Start, box.Size);
}

// Iterates over the consecutive boxes in a part of a file. It only reports what it finds. The caller decides
// whether truncated boxes and other bytes are errors.
class BoxWalker
{
public:
    // With anyType, types may contain control characters.
    BoxWalker(file_reader &reader, uint64_t start, uint64_t end, bool anyType = false)
        : reader_(reader), at_(start), end_(std::max(start, end)), anyType_(anyType)
    {
    }

    bool Next(Box &box);
    uint64_t Position() const { return at_; }   // the end of the last box
    // Some lists end with four zeros, which are too short for a header.
    bool IsAtEnd() const { return end_ - at_ < 8; }

private:
    file_reader &reader_;
    uint64_t at_;
    uint64_t end_;
    bool anyType_;
};

// Calls the handler for each box between start and end. Throws if other bytes are found.
template <class Handler>
void parse_with(file_reader &reader, uint64_t start, uint64_t end, Handler &&handler, bool anyType = false)
{
    BoxWalker walker(reader, start, end, anyType);
    for (Box box; walker.Next(box);)
        handler(box);
    if (!walker.IsAtEnd())
        throw exception("invalid box/atom header");
}

template <class Handler>
void parse_with(file_reader &reader, const Box &parent, Handler &&handler)
{
    parse_with(reader, parent.PayloadStart(), parent.End(), std::forward<Handler>(handler));
}

// Returns the payload of the first child of this type, or an empty view.
ByteView FindChild(ByteView parent, uint32_t type);

// Some programs omit the version and flags before the children of a "meta" box.
uint64_t StartOfMetaChildren(file_reader &reader, const Box &meta);
ByteView ChildrenOfMeta(ByteView parent, const Box &meta);

// Builds boxes in memory.
class membuffer
{
public:
    XMem Bytes;

    void WriteNumber(uint64_t value, size_t bytes) { AppendBigEndian(Bytes, value, bytes); }
    void WriteU8(uint8_t value) { WriteNumber(value, 1); }
    void WriteU16BE(uint16_t value) { WriteNumber(value, 2); }
    void WriteU32BE(uint32_t value) { WriteNumber(value, 4); }
    void WriteU64BE(uint64_t value) { WriteNumber(value, 8); }
    void WriteZeros(size_t count) { Bytes.resize(Bytes.size() + count); }
    void WriteBytes(ByteView bytes) { Bytes.insert(Bytes.end(), bytes.begin(), bytes.end()); }
    void WriteText(std::string_view text) { Bytes.insert(Bytes.end(), text.begin(), text.end()); }

    // Writes a box; content is called to write its payload.
    template <class Content>
    void WriteBox(uint32_t type, Content &&content)
    {
        const size_t start = Bytes.size();
        WriteU32BE(0);
        WriteU32BE(type);
        content();
        StoreSize(start);
    }

private:
    void StoreSize(size_t start);
};

}   // namespace lib4pm
