/*
 * Finds, checks, repairs and builds Ogg pages in memory, and splits a file into pages and the
 * bytes between them. An OggPage is only a view, so changing its number or serial changes the
 * underlying buffer and renews the checksum there. OggReader looks for pages in a buffer that Fill
 * moves and refills, so a page or span from Next is valid only until the next call.
 */
#include "tags/vorbis/ogg_pages.h"

#include "core/byte_order.h"
#include "tags/id3/frames.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <numeric>

#include <ogg/ogg.h>

static constexpr char Capture[] = {'O', 'g', 'g', 'S'};
static constexpr size_t SerialAt = 14, SequenceAt = 18, ChecksumAt = 22;

static int CountWrongBits(std::span<const uint8_t> bytes, std::span<const char> expected)
{
    return std::inner_product(
        expected.begin(), expected.end(), bytes.begin(), 0, std::plus(), [](char wanted, uint8_t byte) {
            return std::popcount(static_cast<uint8_t>(static_cast<uint8_t>(wanted) ^ byte));
        });
}

OggPage OggPage::Find(std::span<uint8_t> data, bool allowDamage)
{
    // The size is tested first, because the bytes at 4 and 26, the version and the number of
    // segments, exist only in a complete header.
    if (data.size() < HeaderSize || std::memcmp(data.data(), Capture, sizeof Capture) != 0 || data[4] != 0 ||
        data.size() < HeaderSize + data[26])
        return {};
    const auto segments = data.subspan(HeaderSize, data[26]);
    // Header, segment table and body: with the segments 255 and 90 this is 27 + 2 + 345 = 374
    // bytes.
    const size_t size = std::accumulate(segments.begin(), segments.end(), HeaderSize + segments.size());
    if (data.size() < size)
        return {};
    OggPage page(data.first(size));
    // Only the checksum may be wrong then; a page that is cut off is still not found.
    if (allowDamage)
        return page;
    return page.ComputeChecksum() == page.Number(ChecksumAt) ? page : OggPage();
}

// The checksum is linear: each wrong bit changes it by a value that only depends on the bit's distance from
// the end of the page.
OggPage OggPage::Repair(std::span<uint8_t> bytes)
{
    constexpr uint32_t polynomial = 0x04C11DB7;   // RFC 3533, 6
    if (bytes.size() < HeaderSize || bytes.size() > MaxSize || CountWrongBits(bytes, Capture) > 1)
        return {};
    OggPage page(bytes);
    const uint32_t stored = page.Number(ChecksumAt);
    const uint32_t difference = stored ^ page.ComputeChecksum();
    // The repaired page must also fill the bytes exactly, as the wrong bit may have been in the
    // segment table.
    const auto isWhole = [&] { return Find(bytes).Bytes().size() == bytes.size(); };
    page.SetNumber(ChecksumAt, stored ^ difference);   // the wrong bit may be one of the checksum's
    if (std::has_single_bit(difference) && isWhole())
        return page;
    page.SetNumber(ChecksumAt, stored);
    // This is the effect of the lowest bit in the last byte. Each step moves on by one bit, so
    // that bit 8 is the lowest one of the byte before.
    uint32_t change = polynomial;
    for (size_t bit = 0; bit < 8 * bytes.size(); ++bit) {
        if (change == difference) {
            uint8_t &byte = bytes[bytes.size() - 1 - bit / 8];
            const auto wrong = static_cast<uint8_t>(1 << bit % 8);
            byte ^= wrong;
            if (isWhole())
                return page;
            // The bytes are left as they were if the repair fails.
            byte ^= wrong;
            break;
        }
        change = change << 1 ^ (change >> 31 ? polynomial : 0);
    }
    return {};
}

void OggPage::Append(XMem &out, uint8_t flags, int64_t granule, uint32_t serial, uint32_t sequence,
                     std::span<const uint8_t> segments, std::span<const uint8_t> body)
{
    const size_t start = out.size();
    out.insert(out.end(), std::begin(Capture), std::end(Capture));
    out.insert(out.end(), {0, flags});
    AppendLittleEndian(out, granule, 8);
    // Leaves zeros for serial number, sequence number and checksum, which are filled in below. The
    // number of segments then becomes byte 26.
    out.resize(start + HeaderSize - 1);
    out.push_back(static_cast<uint8_t>(segments.size()));
    out.insert(out.end(), segments.begin(), segments.end());
    out.insert(out.end(), body.begin(), body.end());
    // The view must be created after the last insertion, which may move the buffer.
    OggPage page{std::span(out).subspan(start)};
    page.SetNumber(SerialAt, serial);
    // Must come last, since it also computes the checksum over all other values.
    page.SetSequence(sequence);
}

int64_t OggPage::Granule() const
{
    return ReadLittleEndian<int64_t>(&bytes_[6]);
}

void OggPage::SetSerial(uint32_t serial)
{
    SetNumber(SerialAt, serial);
    SetChecksum();
}

void OggPage::SetSequence(uint32_t sequence)
{
    SetNumber(SequenceAt, sequence);
    SetChecksum();
}

uint32_t OggPage::Number(size_t offset) const
{
    return ReadLittleEndian(&bytes_[offset]);
}

void OggPage::SetNumber(size_t offset, uint32_t value)
{
    for (int i = 0; i < 4; i++)
        bytes_[offset + i] = static_cast<uint8_t>(value >> 8 * i);
}

void OggPage::SetChecksum()
{
    // The segment table counts as part of the body here. This doesn't matter, as the checksum
    // covers both parts in sequence.
    ogg_page page{bytes_.data(), HeaderSize, bytes_.data() + HeaderSize,
                  static_cast<long>(bytes_.size() - HeaderSize)};
    ogg_page_checksum_set(&page);
}

uint32_t OggPage::ComputeChecksum()
{
    // Computing overwrites the stored checksum, so it is put back afterwards.
    const uint32_t stored = Number(ChecksumAt);
    SetChecksum();
    const uint32_t computed = Number(ChecksumAt);
    SetNumber(ChecksumAt, stored);
    return computed;
}

int64_t FindOggStart(const std::function<bool(int64_t offset, void *buffer, size_t length)> &readAt)
{
    uint8_t header[10];
    int64_t start = 0;
    while (readAt(start, header, sizeof header)) {
        // Several ID3 tags in a row are skipped one by one. If no page follows them, the result is
        // 0, as if there were no tag.
        const auto tagSize = static_cast<int64_t>(id3parser::tagSize(header));
        if (tagSize == 0)
            return std::equal(std::begin(Capture), std::end(Capture), header) ? start : 0;
        start += tagSize;
    }
    return 0;
}

void OggReader::Fill()
{
    // Drops what Next has already returned, which invalidates earlier spans.
    buffer_.erase(buffer_.begin(), buffer_.begin() + static_cast<std::ptrdiff_t>(at_));
    at_ = 0;
    const size_t kept = buffer_.size();
    buffer_.resize(kept + readSize_);
    const size_t count = read_(buffer_.data() + kept, readSize_, &failed_);
    buffer_.resize(kept + count);
    ended_ = count < readSize_;
    // Starts small for reading comments, then grows for copying.
    readSize_ = std::min<size_t>(2 * readSize_, 1 << 18);
}

std::span<uint8_t> OggReader::Next(OggPage &page)
{
    const auto data = [this] { return std::span(buffer_).subspan(at_); };
    // A page may be incomplete in the buffer, so more is read until there is enough data for the
    // largest possible page.
    while ((page = OggPage::Find(data(), allowDamage_)).IsEmpty() && !ended_ &&
           data().size() < OggPage::MaxSize)
        Fill();
    size_t size = page.Bytes().size();
    if (page.IsEmpty() && !data().empty()) {
        // The search starts at the second byte, so that at least one byte is returned and the
        // reader advances. An empty result thus means that no data is left.
        const auto next =
            std::search(data().begin() + 1, data().end(), std::begin(Capture), std::end(Capture));
        // The buffer may end within the signature of the next page.
        const size_t kept =
            ended_ || next != data().end() ? 0 : std::min(sizeof Capture - 1, data().size() - 1);
        size = static_cast<size_t>(next - data().begin()) - kept;
    }
    const auto bytes = data().first(size);
    at_ += size;
    position_ += static_cast<int64_t>(size);
    return bytes;
}
