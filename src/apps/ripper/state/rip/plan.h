#pragma once

#include "cdrip/disc/track_list.h"
#include "conversion/file_name_check.h"

// These functions prepare the outputs and tracks for the ripping thread.

struct PlannedTrack {
    size_t index;   // index in the disc model
    int number;
    bool isChecked;                // otherwise it is not ripped
    QXMediaFileInfo info;          // for the names of the outputs
    QXMediaFileInfo writtenInfo;   // as tasks and effects see it, which name their files themselves
    std::vector<RippedFile> rippedFiles = {};   // of earlier rips, the newest first
};

// A song that another window is ripping. Until that rip ends, its file has another name.
struct SongBeingRipped {
    XFileName Path;
    NTag Tags;
    bool IsOfSameDisc = false;   // or of a copy in another drive
};

// Prepares the output folders and adds an entry for each checked track and encoder, all with different
// destinations. Needs all audio tracks of the disc, so that a track gets the same name whichever others are
// ripped with it. Existing outputs of the unchecked ones are listed as skipped. An entry is unchecked if a
// song of another disc has its name, or an image with other tracks. Returns the reason if the rip can't
// start, otherwise an empty text. This may mount a volume.
XStr planOutputs(ZKTCheckFilenamesState &state, std::vector<PlannedTrack> tracks, const DiscRecord &disc,
                 const std::vector<SongBeingRipped> &ofOtherWindows = {});

// Returns what a rip with these outputs writes.
std::vector<SongBeingRipped> listSongs(const ZKTCheckFilenamesState &state,
                                       const std::vector<PlannedTrack> &tracks);

// Queues the tracks that have checked entries, with their outputs. All others become idle, except those that
// have failed. Existing outputs that are not replaced are kept as earlier ones.
void queueTracks(const ZKTCheckFilenamesState &state, CDDATrackList &disc);

// Whether the user wanted a track that was not ripped, because a file of another disc has its name.
bool lacksTrack(const CDDATrackList &disc);

// Whether to eject the disc after a rip that was not cancelled, according to the value "EjectAfterRip" of the
// profile.
bool shouldEject(uint32_t ejectAfterRip, const CDDATrackList &disc);
