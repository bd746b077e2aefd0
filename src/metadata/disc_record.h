#pragma once

#include "tags/cd_toc.h"

// The table of contents of a disc, with frame addresses (LBA) and with minutes, seconds and frames (MSF). In
// the CD-Extra versions, the address of a trailing data track is the end of the audio before it.
struct STMetaCDTOCs {
    bool Valid = false;
    TOC CDTocRawLBA{};
    TOC CDTocRawMSF{};
    TOC CDTocCDExtraLBA{};
    TOC CDTocCDExtraMSF{};
    std::vector<int32_t> SessionEnds = {};   // the lead-outs that are followed by another session
};

// The input of a metadata lookup. Lookups do not access the drive.
struct DiscRecord {
    struct Track {
        int32_t Number = 0;   // as on the disc; 0: the hidden track before the first one
        bool IsData = false;
        XStr ISRC = {};
    };

    STMetaCDTOCs TOCs;
    std::vector<Track> Tracks;   // in the order of the track records of the disc model
    XStr UPC;
    XMem CDText;   // the response to READ TOC format 5, including its header; empty without CD-Text

    std::vector<size_t> AudioTracks() const;      // indexes in Tracks, without the hidden track
    int64_t MillisecondsOf(size_t index) const;   // the length of an audio track
};

// Returns whether discs with the same tracks are different ones, such as an album and its reissue. Without
// the bar code of both, they count as the same.
bool AreOtherEditions(const XStr &barCode, const XStr &otherBarCode);
