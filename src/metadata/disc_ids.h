#pragma once

#include "metadata/disc_record.h"

// The ids by which online services identify a disc. An offset is a frame address + 150.

struct DiscOffsets {
    int FirstTrack = 0;
    std::vector<uint32_t> Tracks;
    uint32_t LeadOut = 0;
};

DiscOffsets CDDBOffsets(const STMetaCDTOCs &tocs);          // all tracks
DiscOffsets MusicBrainzOffsets(const STMetaCDTOCs &tocs);   // without trailing data tracks

XStr ComputeMusicBrainzDiscId(const STMetaCDTOCs &tocs);
