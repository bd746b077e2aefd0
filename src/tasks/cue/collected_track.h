#pragma once

#include "audio/wave_format.h"
#include "core/report.h"
#include "tags/tag.h"

// A track that was collected for a CD image. The image is created at the end of the batch.
struct CollectedTrack {
    int64_t Number = 0;
    XStr Source;
    NTag Tags;
    XWaveFormat Format;
    XStr Samples;            // path of a file without a header
    int64_t GapFrames = 0;   // the gap before the disc's first track, which the samples include

    [[nodiscard]] bool Save(uint32_t batchId) const;
};

// Loads the tracks sorted by disc, then by number. Returns false after an error line if some may be missing.
[[nodiscard]] bool LoadCollectedTracks(uint32_t batchId, const STNStdReport &report,
                                       std::vector<CollectedTrack> &tracks);
void DeleteCollectedSamples(uint32_t batchId);
// Identifies the disc of a track: by its table of contents, or else by the album and its folder.
XMem DiscOf(const CollectedTrack &track);
