/*
 * Finds the FLAC streams of a chained Ogg file and reads them one at a time. FindOggLinks goes
 * through the pages and notes where each link begins and ends and how long it is. OggLinkReader
 * delivers the bytes of one link, then reports its end until BeginNext is called. While reading,
 * it compares page numbers and remembers where the first loss occurred.
 */
#include "formats/flac/ogg_links.h"

#include <algorithm>

namespace
{

// Two literals, because the F would otherwise be read as another digit of the hexadecimal escape.
constexpr std::string_view Signature = "\x7F"
                                       "FLAC";

bool BeginsStream(const OggPage &page)
{
    return !page.IsEmpty() && (page.Flags() & OggPage::First) && page.Body().size() > Signature.size() &&
           std::ranges::equal(page.Body().first(Signature.size()), Signature);
}

// Returns the length that STREAMINFO states, or 0 when the encoder did not know it.
int64_t ReadTotalFrames(const OggPage &page)
{
    constexpr size_t offset = 30;   // of a number of 36 bits, which begins in the middle of a byte
    if (page.Body().size() < offset + 5)
        return 0;
    // The lower half of the first byte holds the top 4 bits, and four whole bytes follow. F0 00 A1
    // 22 00 gives 10,560,000.
    int64_t frames = page.Body()[offset] & 0x0F;
    for (const uint8_t byte : page.Body().subspan(offset + 1, 4))
        frames = frames << 8 | byte;
    return frames;
}

// Whether the last page of the file is the end of this stream.
bool EndsWith(XMediaFile &file, uint32_t serial, int64_t frames)
{
    const int64_t size = file.GetSize();
    // No page is larger than MaxSize, so the last one lies completely within this part.
    XMem tail(std::min<int64_t>(size, OggPage::MaxSize));
    if (!file.ReadAt(size - std::ssize(tail), tail.data(), tail.size()))
        return false;
    // Goes backwards, so the first page found is the last one of the file. Only this page decides.
    for (size_t at = tail.size(); at-- > 0;) {
        const OggPage page = OggPage::Find(std::span(tail).subspan(at));
        if (!page.IsEmpty())
            return page.Serial() == serial && page.Granule() == frames;
    }
    return false;
}

}   // namespace

std::vector<OggLink> FindOggLinks(XMediaFile &file, bool isQuick, OggFileCheck &check)
{
    const int64_t size = file.GetSize();
    std::vector<OggLink> links;
    uint32_t serial = 0;
    OggReader reader(file);
    OggPage page;
    for (auto bytes = reader.Next(page); !bytes.empty(); bytes = reader.Next(page)) {
        check.Add(page, bytes);
        if (BeginsStream(page)) {
            // The reader is already behind the page, so its size is subtracted.
            const int64_t start = reader.Position() - std::ssize(bytes);
            const int64_t frames = ReadTotalFrames(page);
            serial = page.Serial();
            if (!links.empty())
                links.back().End = start;
            // Ends at the end of the file for now; the beginning of another link corrects that.
            links.push_back({start, size, frames ? frames : -1});
            // Returns before check.Finish, since the pages in between were not read.
            if (isQuick && links.size() == 1 && frames && EndsWith(file, serial, frames))
                return links;
        } else if (!links.empty() && !page.IsEmpty() && page.Serial() == serial) {
            // The granule position is the number of frames up to the end of the page. It replaces
            // a stated length that is smaller or unknown.
            links.back().Frames = std::max(links.back().Frames, page.Granule());
            links.back().HasEnded |= (page.Flags() & OggPage::Last) != 0;
        } else if (!links.empty() && !links.back().HasEnded && !OggPage::Find(bytes, true).IsEmpty()) {
            links.back().Frames = -1;   // a damaged page may be the last one
        }
    }
    check.Finish(file);
    return links;
}

bool OggLinkReader::ReadPage()
{
    OggPage page;
    unread_ = reader_.Next(page);
    if (page.IsEmpty())
        page = OggPage::Repair(unread_);
    const bool beginsStream = BeginsStream(page);
    // Must precede the update of hasBegun_, otherwise the first stream would already count as the
    // next.
    isAtNext_ = beginsStream && hasBegun_;
    hasBegun_ |= beginsStream;
    if (!isAtNext_ && !unread_.empty())
        CheckSequence(page);
    return !unread_.empty();
}

void OggLinkReader::CheckSequence(const OggPage &page)
{
    const OggPage damaged = page.IsEmpty() ? OggPage::Find(unread_, true) : OggPage();
    // The first intact page determines the serial number of the link. Pages of other streams are
    // ignored.
    const bool isOfLink = !page.IsEmpty() && serial_.value_or(page.Serial()) == page.Serial();
    // A gap before the first audio is no damage: servers send new listeners of a broadcast the header pages
    // first, then the current ones.
    const bool isAfterGap = isOfLink && granule_ > 0 && page.Sequence() != sequence_ + 1;
    if (isAfterGap || (!damaged.IsEmpty() && damaged.Serial() == serial_))
        firstLostFrame_ = std::min(firstLostFrame_, granule_);
    if (!isOfLink)
        return;
    serial_ = page.Serial();
    sequence_ = page.Sequence();
    // Pages on which no packet ends state no position.
    if (page.Granule() != OggPage::NoPacketEnds)
        granule_ = page.Granule();
}

// unread_ keeps the first page of the new link for Read. sequence_ needs no reset, since gaps
// don't count while granule_ is 0.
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
    // Delivers at most the rest of one page, so a short count is not the end. At the next link, it
    // stays 0 until BeginNext.
    const size_t count = isAtNext_ ? 0 : std::min(length, unread_.size());
    std::copy_n(unread_.begin(), count, buffer);
    unread_ = unread_.subspan(count);
    return count;
}

bool OggLinkReader::SkipToNext()
{
    // Each call of ReadPage drops the unread rest of the previous page.
    while (!isAtNext_ && ReadPage()) {
    }
    return isAtNext_;
}
