#pragma once

#include "core/text/string_list.h"
#include "net/media_file.h"
#include "tags/vorbis/ogg_pages.h"

#include <map>

// Finds out whether an Ogg file is whole.
class OggFileCheck
{
public:
    // Takes the whole file, in the parts that OggReader returns. If a page has a single wrong bit, this
    // corrects it, sets "page" and returns true.
    bool Add(OggPage &page, std::span<uint8_t> bytes);
    // Call this after the last part.
    void Finish(XMediaFile &file);

    bool HasGap() const { return hasGap_; }   // pages are missing anywhere
    // Returns what may be missing, for the user. Some libraries report gaps in the middle themselves.
    XStrList ListDamage(bool withGaps = false) const;

private:
    struct Stream {
        uint32_t NextSequence;
        bool HasAudio = false;
        bool HasEnded = false;   // by a page that is marked as the last
    };

    std::map<uint32_t, Stream> streams_;   // by serial number
    int64_t position_ = 0;
    int64_t trailingData_ = INT64_MAX;   // offset of the first byte after the last page that is not zero
    bool hasGap_ = false;
    bool isStartMissing_ = false;   // there is a gap before the first audio of a stream
    bool isEndMissing_ = false;
    bool isEndDamaged_ = false;   // a part of a page, or unknown data, follows the last page
    bool hasRepairs_ = false;
};
