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

// The source that boxes are read from.
class file_reader
{
public:
    virtual ~file_reader() = default;
    virtual uint64_t size() = 0;
    // Returns fewer than length bytes only at the end of the file.
    virtual size_t read(uint64_t offset, void *buffer, size_t length) = 0;

    void read_exact(uint64_t offset, void *buffer, size_t length);
    // Allocates memory only for bytes that the file contains.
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

// Reads the consecutive fields of a box in memory. Numbers are big-endian. Reading past the end
// throws.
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
    uint32_t ReadDescriptorLength();   // of an MPEG-4 descriptor: up to four bytes with seven bits each

private:
    ByteView rest_;
};

// Reads bit fields of any width, starting with the highest bit of each byte.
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
