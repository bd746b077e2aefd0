#pragma once

#include "core/files/file.h"

#include <functional>
#include <span>

// An Ogg page in memory: a header, the table of segment sizes, and the segments. A packet consists of
// segments of 255 bytes and ends with the first shorter one; it may continue on the next page.
class OggPage
{
public:
    enum Flag : uint8_t { Continued = 1, First = 2, Last = 4 };
    static constexpr size_t HeaderSize = 27;
    static constexpr size_t MaxSize = HeaderSize + 255 + 255 * 255;
    static constexpr int64_t NoPacketEnds = -1;

    OggPage() = default;
    explicit OggPage(std::span<uint8_t> bytes) : bytes_(bytes) {}
    // Returns the page at the start of the data. It is empty if there is none, or if the page is damaged and
    // allowDamage is false.
    static OggPage Find(std::span<uint8_t> data, bool allowDamage = false);
    // Corrects a single wrong bit in the bytes between two pages, if that makes them a page. Empty if not.
    static OggPage Repair(std::span<uint8_t> bytes);
    // Appends a new page.
    static void Append(XMem &out, uint8_t flags, int64_t granule, uint32_t serial, uint32_t sequence,
                       std::span<const uint8_t> segments, std::span<const uint8_t> body);

    bool IsEmpty() const { return bytes_.empty(); }
    std::span<const uint8_t> Bytes() const { return bytes_; }
    uint8_t Flags() const { return bytes_[5]; }
    int64_t Granule() const;
    uint32_t Serial() const { return Number(14); }
    void SetSerial(uint32_t serial);
    uint32_t Sequence() const { return Number(18); }
    void SetSequence(uint32_t sequence);
    std::span<const uint8_t> Segments() const { return bytes_.subspan(HeaderSize, bytes_[26]); }
    std::span<const uint8_t> Body() const { return bytes_.subspan(HeaderSize + bytes_[26]); }

private:
    uint32_t Number(size_t offset) const;
    void SetNumber(size_t offset, uint32_t value);
    void SetChecksum();
    uint32_t ComputeChecksum();

    std::span<uint8_t> bytes_;
};

// Some programs write ID3v2 tags before the first page. Returns the offset of that page after them, and 0 if
// there is none.
int64_t FindOggStart(const std::function<bool(int64_t offset, void *buffer, size_t length)> &readAt);
template <class File>   // XFile or XMediaFile
int64_t FindOggStart(File &file)
{
    return FindOggStart(
        [&file](int64_t offset, void *buffer, size_t length) { return file.ReadAt(offset, buffer, length); });
}

// Reads a file page by page, from its current position on. Data between pages is returned unchanged.
class OggReader
{
public:
    template <class File>   // XFile or XMediaFile
    explicit OggReader(File &file, bool allowDamage = false)
        : read_([&file](void *buffer, size_t length, bool *error) {
              return file.Read(buffer, length, XFile::Where::Current, error);
          }),
          allowDamage_(allowDamage), position_(file.Tell())
    {
    }

    // Returns the next bytes and sets page if they are a page; empty at the end. The result is valid until
    // the next call.
    std::span<uint8_t> Next(OggPage &page);
    int64_t Position() const { return position_; }   // the offset in the file after the returned bytes
    bool Failed() const { return failed_; }

private:
    void Fill();

    const std::function<size_t(void *, size_t, bool *)> read_;
    const bool allowDamage_;
    int64_t position_;
    XMem buffer_;
    size_t at_ = 0;
    size_t readSize_ = 1 << 13;
    bool ended_ = false;
    bool failed_ = false;
};
