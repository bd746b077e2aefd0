#pragma once

#include "tags/pending_edit.h"

#include <array>
#include <cmath>
#include <optional>

// Musepack files store ReplayGain values in the stream header. Gains are in dB; a peak of 1 is full scale.
struct StreamGains {
    enum Fields { TrackGain, TrackPeak, AlbumGain, AlbumPeak, Count };   // in the order of ReplayGainFields
    static constexpr double None = NAN;                                  // removes a value from the file

    std::array<std::optional<double>, Count> Values;   // values that are not set stay unchanged in the file

    // Returns false when writing fails or the header has no fields for them.
    bool WriteTo(PendingEdit &file) const;
};
