#pragma once

#include "audio/loudness/replay_gain.h"

#include <optional>

// The measurements of an album's tracks, collected in the folder of the batch by all of its workers.
class AlbumLoudness
{
public:
    AlbumLoudness(uint32_t batchId, const XStr &key);

    // For tracks measured by EBU R128 and by classic ReplayGain. If an album has both, only the EBU R128
    // measurements count.
    [[nodiscard]] bool AddTrack(const std::vector<double> &blockEnergies, double target, double peak) const;
    [[nodiscard]] bool AddTrack(const GainHistogram &histogram, double peak) const;

    struct Result {
        double Gain;   // decibels
        double Peak;
    };
    // The result is empty for an album of silence. Returns false with errno if no track can be read.
    [[nodiscard]] bool Read(std::optional<Result> &result) const;

private:
    XStr r128Path_;
    XStr classicPath_;
};
