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
            links.push_back({start, size, frames ? frames : -1});
            if (isQuick && links.size() == 1 && frames && EndsWith(file, serial, frames))
                return links;
        } else if (!links.empty() && !page.IsEmpty() && page.Serial() == serial) {
            links.back().Frames = std::max(links.back().Frames, page.Granule());
        }
    }
    return links;
}

bool LiveOggLinks::ReadPage()
{
    OggPage page;
    unread_ = reader_.Next(page);
    isAtNext_ = BeginsStream(page) && std::exchange(hasBegun_, true);
    return !unread_.empty();
}

size_t LiveOggLinks::Read(uint8_t *buffer, size_t length)
{
    if (unread_.empty())
        ReadPage();
    const size_t count = isAtNext_ ? 0 : std::min(length, unread_.size());
    std::copy_n(unread_.begin(), count, buffer);
    unread_ = unread_.subspan(count);
    return count;
}

bool LiveOggLinks::HasNext()
{
    while (!isAtNext_ && ReadPage()) {
    }
    return isAtNext_;
}
