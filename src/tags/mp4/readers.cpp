/*
 * Supplies bytes from memory or a file, and decodes the numbers, bit fields and text in them. The
 * read methods shorten a request at the end of the source, while read_exact and Load turn a short
 * result into an exception. stream_reader_mem and BitReader only view their bytes, which the
 * caller must keep alive.
 */
#include "tags/mp4/readers.h"

#include "core/files/file.h"

#include <algorithm>
#include <cstring>

namespace lib4pm
{

void file_reader::read_exact(uint64_t offset, void *buffer, size_t length)
{
    if (read(offset, buffer, length) != length)
        throw exception_truncation();
}

XMem file_reader::Load(uint64_t offset, uint64_t length)
{
    const uint64_t all = size();
    // Subtracts instead of adding, because offset + length could wrap around with numbers from a
    // damaged file. The first test keeps the difference from wrapping.
    if (offset > all || length > all - offset)
        throw exception_truncation();
    XMem bytes(length);
    read_exact(offset, bytes.data(), bytes.size());
    return bytes;
}

size_t memory_reader::read(uint64_t offset, void *buffer, size_t length)
{
    if (offset >= bytes_.size())
        return 0;
    length = std::min<uint64_t>(length, bytes_.size() - offset);
    if (length)
        std::memcpy(buffer, bytes_.data() + offset, length);
    return length;
}

xfile_reader::xfile_reader(XFile &file) : file_(file)
{
    bool error = false;
    const int64_t size = file.GetSize(&error);
    if (error || size < 0)
        throw exception("I/O error");
    size_ = static_cast<uint64_t>(size);
}

size_t xfile_reader::read(uint64_t offset, void *buffer, size_t length)
{
    if (offset >= size_)
        return 0;
    length = std::min<uint64_t>(length, size_ - offset);
    if (!file_.ReadAt(static_cast<int64_t>(offset), buffer, length))
        throw exception("I/O error");
    return length;
}

void stream_reader_mem::need(uint64_t count) const
{
    if (count > rest_.size())
        throw exception_truncation();
}

ByteView stream_reader_mem::ReadBytes(uint64_t count)
{
    need(count);
    const ByteView bytes = rest_.first(count);
    rest_ = rest_.subspan(count);
    return bytes;
}

uint32_t stream_reader_mem::ReadDescriptorLength()
{
    uint32_t length = 0;
    // The high bit of a byte says that another one follows. The bytes 0x81 0x05 give 1 << 7 | 5 =
    // 133.
    for (int count = 0; count < 4; ++count) {
        const uint8_t byte = ReadU8();
        length = length << 7 | (byte & 0x7F);
        if (!(byte & 0x80))
            break;
    }
    return length;
}

uint32_t BitReader::Read(size_t bits)
{
    if (bits > bytes_.size() * 8 - position_)
        throw exception("Malformed file");
    uint32_t value = 0;
    // With more than 32 bits, the first ones would be shifted out of the value.
    for (; bits > 0; --bits, ++position_)
        value = value << 1 | (bytes_[position_ / 8] >> (7 - position_ % 8) & 1);
    return value;
}

XStr TextFromUTF16BE(ByteView bytes)
{
    std::u16string units;
    // An odd byte at the end is ignored.
    for (stream_reader_mem fields(bytes); fields.Left() >= 2;)
        units += static_cast<char16_t>(fields.ReadU16BE());
    return XStr::FromUTF16(units);
}

}   // namespace lib4pm
