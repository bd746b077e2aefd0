#pragma once

#include "audio/wave_format.h"
#include "tags/tag.h"

// A track that waits for the end of its batch, when the image is made of all.
struct CollectedTrack {
    int64_t Number = 0;
    XStr Source;
    NTag Tags;
    XWaveFormat Format;
    XStr Samples;   // a file with nothing else

    [[nodiscard]] bool Save(uint32_t batchId) const;
};

// In the order of their numbers; those of one disc follow one another.
std::vector<CollectedTrack> LoadCollectedTracks(uint32_t batchId);
void DeleteCollectedSamples(uint32_t batchId);
bool AreOnOneDisc(const CollectedTrack &a, const CollectedTrack &b);
