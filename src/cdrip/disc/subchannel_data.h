#pragma once

#include "cdrip/drive/cdda.h"
#include "metadata/disc_record.h"

#include <map>

// Data of a track that is only stored in the subchannel. Values that could not be read are empty.
struct TrackSubchannelData {
    XStr ISRC;
    bool Preemphasis = false;
    XStr Gap;       // in the format of the tag field "_cdgap"
    XStr Indexes;   // in the format of the tag field "_cdindex"
};

// Returns the data of the audio tracks by their numbers. Stops after 30 s, and returns what was read until
// then.
std::map<int32_t, TrackSubchannelData> ReadSubchannelData(clCDDA &drive, const STMetaCDTOCs &tocs);
