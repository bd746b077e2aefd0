#pragma once

#include "tags/cd_toc.h"

// A disc's tables of contents, with frame addresses and with minutes, seconds and frames. The CD-Extra tables
// give the end of the audio as the address of a trailing data track.
struct STMetaCDTOCs {
    bool Valid = false;
    TOC CDTocRawLBA{};
    TOC CDTocRawMSF{};
    TOC CDTocCDExtraLBA{};
    TOC CDTocCDExtraMSF{};
};

// All that a lookup knows of a disc. It never touches the drive.
struct DiscRecord {
    struct Track {
        int32_t Number = 0;   // as on the disc; 0 is the hidden track before the first
        bool IsData = false;
        XStr ISRC = {};
    };

    STMetaCDTOCs TOCs;
    std::vector<Track> Tracks;   // one for each track record of the disc model, in its order
    XStr UPC;
    XMem CDText;   // the answer to READ TOC format 5, with its four header bytes; empty without CD-Text

    std::vector<size_t> AudioTracks() const;      // their places in Tracks, without the hidden track
    int64_t MillisecondsOf(size_t place) const;   // the length of an audio track
};
