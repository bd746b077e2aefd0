#pragma once

#include "cdrip/drive/cdda.h"

#include <map>

// What the subchannel tells of a track beyond the table of contents. What could not be read is empty.
struct TrackTechnical {
    XStr ISRC;
    bool Preemphasis = false;
    XStr Gap;       // the text of "_cdgap"
    XStr Indexes;   // that of "_cdindex"
};

struct DiscTechnical {
    XStr UPC;
    std::map<int32_t, TrackTechnical> Tracks;   // the audio tracks, by their numbers
};

// Takes a CD-Extra table. Gives up after 30 s, with what it has.
DiscTechnical ReadDiscTechnical(clCDDA &drive, const TOC &toc);
