#pragma once

#include "core/byte_order.h"
#include "core/text/text.h"
#include "core/text/text_tools.h"
#include "tags/mp4/exceptions.h"

#include <cstddef>
#include <span>
#include <string_view>

class XFile;

namespace lib4pm
{

using ByteView = std::span<const uint8_t>;

// What the boxes of a file are read from.
class file_reader
{
public:
    virtual ~file_reader() = default;
    virtual uint64_t size() = 0;
    // Up to length bytes; fewer only at the end of the file.
    virtual size_t read(uint64_t offset, void *buffer, size_t length) = 0;

    void read_exact(uint64_t offset, void *buffer, size_t length);
    // Takes no memory for bytes that the file does not have.
    XMem Load(uint64_t offset, uint64_t length);
};

class memory_reader : public file_reader
{
public:
    explicit memory_reader(ByteView bytes) : bytes_(bytes) {}
    uint64_t size() override { return bytes_.size(); }
    size_t read(uint64_t offset, void *buffer, size_t length) override;

private:
    ByteView bytes_;
};

class xfile_reader : public file_reader
{
public:
    explicit xfile_reader(XFile &file);
    uint64_t size() override { return size_; }
    size_t read(uint64_t offset, void *buffer, size_t length) override;

private:
    XFile &file_;
    uint64_t size_;
};

// Takes the fields of a box from memory, one after the other. Numbers are big-endian. Asking for more than
// there is throws.
class stream_reader_mem
{
public:
    explicit stream_reader_mem(ByteView bytes) : rest_(bytes) {}

    size_t Left() const { return rest_.size(); }
    void need(uint64_t count) const;
    ByteView ReadBytes(uint64_t count);
    void Skip(uint64_t count) { ReadBytes(count); }
    uint64_t ReadNumber(size_t bytes) { return ReadBigEndian<uint64_t>(ReadBytes(bytes).data(), bytes); }
    uint8_t ReadU8() { return static_cast<uint8_t>(ReadNumber(1)); }
    uint16_t ReadU16BE() { return static_cast<uint16_t>(ReadNumber(2)); }
    uint32_t ReadU24BE() { return static_cast<uint32_t>(ReadNumber(3)); }
    uint32_t ReadU32BE() { return static_cast<uint32_t>(ReadNumber(4)); }
    uint64_t ReadU64BE() { return ReadNumber(8); }
    uint32_t ReadDescriptorLength();   // of an MPEG-4 descriptor: up to four bytes of seven bits

private:
    ByteView rest_;
};

// Takes fields of any width from memory, the highest bit of each byte first.
class BitReader
{
public:
    explicit BitReader(ByteView bytes) : bytes_(bytes) {}
    uint32_t Read(size_t bits);
    size_t BytesUsed() const { return (position_ + 7) / 8; }

private:
    ByteView bytes_;
    size_t position_ = 0;   // in bits
};

XStr TextFromUTF16BE(ByteView bytes);

}   // namespace lib4pm
