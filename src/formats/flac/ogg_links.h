#pragma once

#include "formats/ogg/file_check.h"

#include <optional>

// A link is one of the consecutive streams of a chained Ogg file. Concatenated files and recordings of
// broadcasts have several.
struct OggLink {
    int64_t Start = 0;   // offsets in the file
    int64_t End = INT64_MAX;
    int64_t Frames = -1;     // -1: unknown
    bool HasEnded = false;   // a page is marked as the last
};

// With isQuick, only the first and the last page are read if they seem to belong to the same stream. That
// misses the second link of a file that was appended to itself. Otherwise, the whole file is checked.
std::vector<OggLink> FindOggLinks(XMediaFile &file, bool isQuick, OggFileCheck &check);

// Reads the links one by one, from the current position of the input. Radio stations begin a new link with
// each title. It also checks the sequence of the pages, since the FLAC library replaces missing ones by
// silence.
class OggLinkReader
{
public:
    explicit OggLinkReader(XMediaFile &input, bool isInsideLink = false)
        : reader_(input), hasBegun_(isInsideLink)
    {
    }

    size_t Read(uint8_t *buffer, size_t length);   // 0 at the end of the link
    bool Failed() const { return reader_.Failed(); }
    bool SkipToNext();   // skips the rest of the current link; false if there is no other
    void BeginNext();    // lets Read continue with the next link

    // The frame with which the first missing or damaged page began. INT64_MAX: no page is missing so far.
    int64_t FirstLostFrame() const { return firstLostFrame_; }
    void ForgetLostFrame() { firstLostFrame_ = INT64_MAX; }

private:
    bool ReadPage();
    void CheckSequence(const OggPage &page);

    OggReader reader_;
    std::span<uint8_t> unread_;
    bool hasBegun_;
    bool isAtNext_ = false;   // unread_ holds the first page of the next link

    // From the last page that was read.
    std::optional<uint32_t> serial_;
    uint32_t sequence_ = 0;
    int64_t granule_ = 0;
    int64_t firstLostFrame_ = INT64_MAX;
};
