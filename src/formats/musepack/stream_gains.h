#pragma once

#include "tags/pending_edit.h"

#include <array>
#include <cmath>
#include <optional>

// The gains in dB and the peaks (1 is full scale) that a Musepack file keeps in the head of its stream,
// beside its tags.
struct StreamGains {
    enum Fields { TrackGain, TrackPeak, AlbumGain, AlbumPeak, Count };
    static constexpr const wchar_t *Names[] = {L"replaygain_track_gain", L"replaygain_track_peak",
                                               L"replaygain_album_gain", L"replaygain_album_peak"};
    static constexpr double None = NAN;   // takes a value out of the file

    std::array<std::optional<double>, Count> Values;   // those that are not given stay as they are

    // False when the file has no place for them, too.
    bool WriteTo(PendingEdit &file) const;
};
