#pragma once

#include "cdrip/disc/track_list.h"
#include "conversion/file_name_check.h"

// These functions prepare the outputs and tracks for the ripping thread.

struct TrackToRip {
    size_t index;   // index in the disc model
    int number;
    QXMediaFileInfo info;          // for the names of the outputs
    QXMediaFileInfo writtenInfo;   // as tasks and effects see it, which name their files themselves
};

// Prepares the output folders and adds an entry for each track and encoder, all with different destinations.
// Returns the reason if the rip can't start, otherwise an empty text. This may mount a volume.
XStr planOutputs(ZKTCheckFilenamesState &state, const std::vector<TrackToRip> &tracks);

// Queues the tracks that have checked entries, with their outputs. All other tracks become idle.
void queueTracks(const ZKTCheckFilenamesState &state, const CDDATrackList &disc);

// Whether to eject the disc after a rip that was not cancelled, according to the value "EjectAfterRip" of the
// profile.
bool shouldEject(uint32_t ejectAfterRip, const CDDATrackList &disc);
