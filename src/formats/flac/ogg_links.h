#pragma once

#include "net/media_file.h"
#include "tags/vorbis/ogg_pages.h"

// A FLAC stream in an Ogg file. Files joined end to end, and recordings of broadcasts, hold several.
struct OggLink {
    int64_t Start = 0;
    int64_t End = INT64_MAX;
    int64_t Frames = -1;   // -1: not known
};

// A quick search reads no more than both ends of a file when they seem to be those of one stream. So do the
// ends of a file that was appended to itself.
std::vector<OggLink> FindOggLinks(XMediaFile &file, bool isQuick);

// The links of a live stream, one after the other: radio stations begin a new one with each title.
class LiveOggLinks
{
public:
    explicit LiveOggLinks(XMediaFile &stream) : reader_(stream) {}

    size_t Read(uint8_t *buffer, size_t length);   // 0 at the end of the link
    bool Failed() const { return reader_.Failed(); }
    bool HasNext();   // passes over the rest of the link
    void BeginNext() { isAtNext_ = false; }

private:
    bool ReadPage();

    OggReader reader_;
    std::span<uint8_t> unread_;
    bool hasBegun_ = false;
    bool isAtNext_ = false;   // what is unread is the first page of the next link
};
