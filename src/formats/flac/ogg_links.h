#pragma once

#include "net/media_file.h"
#include "tags/vorbis/ogg_pages.h"

#include <optional>

// A FLAC stream in an Ogg file. Files joined end to end, and recordings of broadcasts, hold several.
struct OggLink {
    int64_t Start = 0;
    int64_t End = INT64_MAX;
    int64_t Frames = -1;         // -1: not known
    bool IsEndMissing = false;   // neither are its frames counted, nor is a page marked as its last
};

// A quick search reads no more than both ends of a file when they seem to be those of one stream. So do the
// ends of a file that was appended to itself.
std::vector<OggLink> FindOggLinks(XMediaFile &file, bool isQuick);

// Reads one link after the other from where the input stands: radio stations begin a new one with each title.
// The library fills gaps with silence; what is missing can only be seen in the pages.
class OggLinkReader
{
public:
    explicit OggLinkReader(XMediaFile &input, bool isInsideLink = false)
        : reader_(input), hasBegun_(isInsideLink)
    {
    }

    size_t Read(uint8_t *buffer, size_t length);   // 0 at the end of the link
    bool Failed() const { return reader_.Failed(); }
    bool HasNext();   // passes over the rest of the link
    void BeginNext();

    // The frame with which the first missing or damaged page began. INT64_MAX: none was met yet.
    int64_t FirstLostFrame() const { return firstLostFrame_; }
    void ForgetLostFrame() { firstLostFrame_ = INT64_MAX; }

private:
    bool ReadPage();
    void Check(const OggPage &page);

    OggReader reader_;
    std::span<uint8_t> unread_;
    bool hasBegun_;
    bool isAtNext_ = false;   // what is unread is the first page of the next link

    // Of the last page of the link.
    std::optional<uint32_t> serial_;
    uint32_t sequence_ = 0;
    int64_t granule_ = 0;
    int64_t firstLostFrame_ = INT64_MAX;
};
