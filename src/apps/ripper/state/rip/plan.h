#pragma once

#include "cdrip/disc/track_list.h"
#include "conversion/file_name_check.h"

// From the user's choices to what the rip thread is given.

struct TrackToRip {
    size_t index;   // in the disc model
    int number;
    QXMediaFileInfo info;
};

// Prepares the folders of the state's encoders and adds an entry for each track and encoder, no two with the
// same destination. Returns why the rip can't start, or an empty text. May mount a volume.
XStr planOutputs(ZKTCheckFilenamesState &state, const std::vector<TrackToRip> &tracks);

// Queues the tracks that have checked entries, each with its outputs, and makes the others idle.
void queueTracks(const ZKTCheckFilenamesState &state, const CDDATrackList &disc);

// By the profile's value "EjectAfterRip", after a rip that ran to its end.
bool shouldEject(uint32_t ejectAfterRip, const CDDATrackList &disc);
