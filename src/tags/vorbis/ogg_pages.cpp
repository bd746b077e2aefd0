#include "tags/vorbis/ogg_pages.h"

#include "core/byte_order.h"

#include <algorithm>
#include <cstring>
#include <numeric>

#include <ogg/ogg.h>

static constexpr char Capture[] = {'O', 'g', 'g', 'S'};
static constexpr size_t SerialAt = 14, SequenceAt = 18, ChecksumAt = 22;

OggPage OggPage::Find(std::span<uint8_t> data, bool allowDamage)
{
    if (data.size() < HeaderSize || std::memcmp(data.data(), Capture, sizeof Capture) != 0 || data[4] != 0 ||
        data.size() < HeaderSize + data[26])
        return {};
    const auto segments = data.subspan(HeaderSize, data[26]);
    const size_t size = std::accumulate(segments.begin(), segments.end(), HeaderSize + segments.size());
    if (data.size() < size)
        return {};
    OggPage page(data.first(size));
    if (allowDamage)
        return page;
    const uint32_t checksum = page.Number(ChecksumAt);
    page.SetChecksum();
    if (page.Number(ChecksumAt) == checksum)
        return page;
    page.SetNumber(ChecksumAt, checksum);
    return {};
}

void OggPage::Append(XMem &out, uint8_t flags, int64_t granule, uint32_t serial, uint32_t sequence,
                     std::span<const uint8_t> segments, std::span<const uint8_t> body)
{
    const size_t start = out.size();
    out.insert(out.end(), std::begin(Capture), std::end(Capture));
    out.insert(out.end(), {0, flags});
    AppendLittleEndian(out, granule, 8);
    out.resize(start + HeaderSize - 1);
    out.push_back(static_cast<uint8_t>(segments.size()));
    out.insert(out.end(), segments.begin(), segments.end());
    out.insert(out.end(), body.begin(), body.end());
    OggPage page{std::span(out).subspan(start)};
    page.SetNumber(SerialAt, serial);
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
    const size_t header = HeaderSize + bytes_[26];
    ogg_page page{bytes_.data(), static_cast<long>(header), bytes_.data() + header,
                  static_cast<long>(bytes_.size() - header)};
    ogg_page_checksum_set(&page);
}

void OggReader::Fill()
{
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
    while ((page = OggPage::Find(data(), allowDamage_)).IsEmpty() && !ended_ &&
           data().size() < OggPage::MaxSize)
        Fill();
    size_t size = page.Bytes().size();
    if (page.IsEmpty() && !data().empty()) {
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
