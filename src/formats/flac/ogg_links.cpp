#include "formats/flac/ogg_links.h"

#include <algorithm>
#include <utility>

namespace
{

constexpr std::string_view Signature = "\x7F"
                                       "FLAC";

bool BeginsStream(const OggPage &page)
{
    return !page.IsEmpty() && (page.Flags() & OggPage::First) && page.Body().size() > Signature.size() &&
           std::ranges::equal(page.Body().first(Signature.size()), Signature);
}

// The frames that the first page of a stream announces; 0 when its writer did not know them.
int64_t AnnouncedFrames(const OggPage &page)
{
    constexpr size_t countAt = 30;   // 36 bits, the last of which are whole bytes
    if (page.Body().size() < countAt + 5)
        return 0;
    int64_t frames = page.Body()[countAt] & 0x0F;
    for (const uint8_t byte : page.Body().subspan(countAt + 1, 4))
        frames = frames << 8 | byte;
    return frames;
}

// Whether the file ends with the stream's last frame.
bool EndsWith(XMediaFile &file, uint32_t serial, int64_t frames)
{
    const int64_t size = file.GetSize();
    XMem tail(std::min<int64_t>(size, OggPage::LargestSize));
    if (!file.ReadAt(size - std::ssize(tail), tail.data(), tail.size()))
        return false;
    for (size_t at = tail.size(); at-- > 0;) {
        const OggPage page = OggPage::Find(std::span(tail).subspan(at));
        if (!page.IsEmpty())
            return page.Serial() == serial && page.Granule() == frames;
    }
    return false;
}

}   // namespace

std::vector<OggLink> FindOggLinks(XMediaFile &file, bool isQuick)
{
    const int64_t size = file.GetSize();
    std::vector<OggLink> links;
    uint32_t serial = 0;
    OggReader reader(file);
    OggPage page;
    for (auto bytes = reader.Next(page); !bytes.empty(); bytes = reader.Next(page)) {
        if (BeginsStream(page)) {
            const int64_t start = reader.Position() - std::ssize(bytes);
            const int64_t frames = AnnouncedFrames(page);
            serial = page.Serial();
            if (!links.empty())
                links.back().End = start;
            links.push_back({start, size, frames ? frames : -1, frames == 0});
            if (isQuick && links.size() == 1 && frames && EndsWith(file, serial, frames))
                return links;
        } else if (!links.empty() && !page.IsEmpty() && page.Serial() == serial) {
            links.back().Frames = std::max(links.back().Frames, page.Granule());
            links.back().IsEndMissing &= !(page.Flags() & OggPage::Last);
        } else if (!links.empty() && links.back().IsEndMissing && !OggPage::Find(bytes, true).IsEmpty()) {
            links.back().Frames = -1;   // a damaged page, which may be the last
        }
    }
    return links;
}

bool OggLinkReader::ReadPage()
{
    OggPage page;
    unread_ = reader_.Next(page);
    isAtNext_ = BeginsStream(page) && std::exchange(hasBegun_, true);
    if (!isAtNext_ && !unread_.empty())
        Check(page);
    return !unread_.empty();
}

void OggLinkReader::Check(const OggPage &page)
{
    const OggPage damaged = page.IsEmpty() ? OggPage::Find(unread_, true) : OggPage();
    const bool isOwn = !page.IsEmpty() && serial_.value_or(page.Serial()) == page.Serial();
    // Who tunes in to a broadcast gets its first pages, and then those of the moment.
    const bool isBehindGap = isOwn && granule_ > 0 && page.Sequence() != sequence_ + 1;
    if (isBehindGap || (!damaged.IsEmpty() && damaged.Serial() == serial_))
        firstLostFrame_ = std::min(firstLostFrame_, granule_);
    if (!isOwn)
        return;
    serial_ = page.Serial();
    sequence_ = page.Sequence();
    if (page.Granule() != OggPage::NoPacketEnds)
        granule_ = page.Granule();
}

void OggLinkReader::BeginNext()
{
    isAtNext_ = false;
    serial_.reset();
    granule_ = 0;
    firstLostFrame_ = INT64_MAX;
}

size_t OggLinkReader::Read(uint8_t *buffer, size_t length)
{
    if (unread_.empty())
        ReadPage();
    const size_t count = isAtNext_ ? 0 : std::min(length, unread_.size());
    std::copy_n(unread_.begin(), count, buffer);
    unread_ = unread_.subspan(count);
    return count;
}

bool OggLinkReader::HasNext()
{
    while (!isAtNext_ && ReadPage()) {
    }
    return isAtNext_;
}
