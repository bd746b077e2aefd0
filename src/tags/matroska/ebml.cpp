/*
 * Decodes EBML elements from a file and encodes new ones into memory. To read, TryElementAt
 * decodes one header, ForEachChild steps from the end of one child to the start of the next, and
 * the value readers fetch data through ReadBytes, which limits the allocation. To write, the
 * Append functions extend the caller's buffer and leave the file alone.
 */
#include "tags/matroska/ebml.h"

#include "core/byte_order.h"

#include <algorithm>
#include <bit>

namespace EBML
{

static constexpr size_t MaxIDLength = 4;

// Returns the value that represents an unknown size: all bits of the size field are set (RFC 8794 6.2).
static uint64_t UnknownSize(size_t length)
{
    // Also the mask for the value bits: 0x7F for length 1, without the marker bit.
    return (uint64_t{1} << 7 * length) - 1;
}

// The leading zero bits give the length: 0x1A has three, so the field has four bytes. A zero byte
// gives 9, which TryElementAt rejects for IDs and sizes alike.
static size_t VintLength(uint8_t firstByte)
{
    return std::countl_zero(firstByte) + 1;
}

std::optional<Element> Reader::TryElementAt(int64_t position, int64_t parentEnd) const
{
    if (position >= parentEnd)
        return std::nullopt;
    // Cut at parentEnd, so that a header cannot take bytes from beyond the parent. A failed read
    // throws even here.
    const XMem header =
        ReadBytes(position, std::min<int64_t>(position + MaxIDLength + MaxSizeFieldLength, parentEnd));
    const size_t idLength = VintLength(header[0]);
    if (idLength > MaxIDLength || idLength >= header.size())
        return std::nullopt;
    const size_t sizeLength = VintLength(header[idLength]);
    if (sizeLength > MaxSizeFieldLength || idLength + sizeLength > header.size())
        return std::nullopt;
    const uint64_t size = ReadBigEndian<uint64_t>(&header[idLength], sizeLength) & UnknownSize(sizeLength);

    Element element;
    element.Id = ReadBigEndian<ID>(header.data(), idLength);
    element.Start = position;
    element.DataStart = position + static_cast<int64_t>(idLength + sizeLength);
    element.IsSizeUnknown = size == UnknownSize(sizeLength);
    // Compares with the space left before anything is added, so that a huge size cannot move End
    // past the parent.
    element.IsTruncated =
        !element.IsSizeUnknown && size > static_cast<uint64_t>(parentEnd - element.DataStart);
    element.End = element.IsSizeUnknown || element.IsTruncated
                      ? parentEnd
                      : element.DataStart + static_cast<int64_t>(size);
    return element;
}

Element Reader::ElementAt(int64_t position, int64_t parentEnd) const
{
    const std::optional<Element> element = TryElementAt(position, parentEnd);
    if (!element || (truncatedChildren_ == TruncatedChildren::Refuse && element->IsTruncated))
        throw ParseError();
    return *element;
}

void Reader::ForEachChild(const Element &parent, const std::function<void(const Element &)> &visit) const
{
    constexpr int maxChildren = 100000;
    int count = 0;
    // A header takes at least two bytes, so position always advances. A truncated child, if
    // accepted, ends at parent.End and is thus the last.
    for (int64_t position = parent.DataStart; position < parent.End;) {
        const Element child = ElementAt(position, parent.End);
        if (child.IsSizeUnknown || ++count > maxChildren)
            throw ParseError();
        if (child.Id != Void && child.Id != CRC32)
            visit(child);
        position = child.End;
    }
}

std::optional<Element> Reader::FindChild(const Element &parent, ID id) const
{
    std::optional<Element> found;
    // The walk continues after a match, so a malformed later sibling still throws.
    ForEachChild(parent, [&](const Element &child) {
        if (child.Id == id)
            found = child;
    });
    return found;
}

XMem Reader::ReadBytes(int64_t start, int64_t end) const
{
    if (end - start > MaxReadSize)
        throw ParseError();
    XMem bytes(end - start);
    if (!file_.ReadAt(start, bytes.data(), bytes.size()))
        throw ParseError();
    return bytes;
}

uint64_t Reader::ReadUInt(const Element &element) const
{
    if (element.DataSize() > 8)
        throw ParseError();
    const XMem bytes = ReadBinary(element);
    return ReadBigEndian<uint64_t>(bytes.data(), bytes.size());
}

double Reader::ReadFloat(const Element &element) const
{
    const uint64_t bits = ReadUInt(element);
    return element.DataSize() == 4 ? std::bit_cast<float>(static_cast<uint32_t>(bits))
                                   : std::bit_cast<double>(bits);
}

std::string Reader::ReadUTF8(const Element &element) const
{
    if (element.DataSize() > MaxTextSize)
        throw ParseError();
    const XMem bytes = ReadBinary(element);
    return {bytes.begin(), std::ranges::find(bytes, 0)};
}

size_t SizeFieldLength(uint64_t size)
{
    size_t length = 1;
    // A size of 127 would set all seven value bits of a single byte and mean unknown, so it takes
    // two bytes; 126 takes one.
    while (length < MaxSizeFieldLength && size >= UnknownSize(length))
        ++length;
    return length;
}

size_t UIntLength(uint64_t value)
{
    // Zero has no significant bits but still takes one byte; 256 has nine bits and takes two.
    return std::max<size_t>((std::bit_width(value) + 7) / 8, 1);
}

XMem EncodeSize(uint64_t size, size_t length)
{
    XMem field;
    // Puts the marker bit above the value bits, so size must fit below it: 5 becomes 0x85 in one
    // byte, or 0x4005 in two.
    AppendBigEndian(field, size | uint64_t{1} << 7 * length, length);
    return field;
}

void AppendBytes(XMem &out, const XMem &bytes)
{
    out.insert(out.end(), bytes.begin(), bytes.end());
}

void AppendHeader(XMem &out, ID id, uint64_t size, size_t extraSizeBytes)
{
    AppendBigEndian(out, id, UIntLength(id));
    AppendBytes(out, EncodeSize(size, SizeFieldLength(size) + extraSizeBytes));
}

void AppendElement(XMem &out, ID id, const XMem &data, size_t extraSizeBytes)
{
    AppendHeader(out, id, data.size(), extraSizeBytes);
    AppendBytes(out, data);
}

void AppendUInt(XMem &out, ID id, uint64_t value, size_t minLength)
{
    const size_t length = std::max(UIntLength(value), minLength);
    AppendHeader(out, id, length);
    AppendBigEndian(out, value, length);
}

void AppendString(XMem &out, ID id, std::string_view text)
{
    if (std::ssize(text) > MaxTextSize)
        throw ParseError("Overflow");
    AppendElement(out, id, XMem(text.begin(), text.end()));
}

void AppendVoidHeader(XMem &out, uint64_t size)
{
    if (size == 0)
        return;
    // A total of 8 gives one size byte and 6 data bytes; a total of 9 gives eight size bytes and
    // no data.
    const size_t length = size > MaxSizeFieldLength ? MaxSizeFieldLength : 1;
    out.push_back(Void);
    AppendBytes(out, EncodeSize(size - 1 - length, length));
}

void AppendVoid(XMem &out, uint64_t size)
{
    // Taken before the header is added, because size includes the header.
    const size_t end = out.size() + size;
    AppendVoidHeader(out, size);
    out.resize(end);
}

}   // namespace EBML
