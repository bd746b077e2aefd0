#pragma once

#include "apps/ripper/state/tracks/columns.h"
#include "cdrip/disc/track_list.h"

// A copy of a track's data, since other threads change the disc model at any time.
struct TrackInfo {
    explicit TrackInfo(const CDDATrack &track);
    void readProgress();
    void readTags();

    int rating() const { return static_cast<int>(tags.GetValue(L"Rating").ToInt64()); }
    XStr text(TrackColumn column) const;
    // The number by which the column is sorted and summed up; nothing for text columns.
    std::optional<int64_t> numericValue(TrackColumn column) const;

    const CDDATrack *record;
    int number;
    bool isAudio;
    bool checked;
    NTag tags;   // without pictures

    TrackStatus status = TrackStatus::Idle;
    int32_t ripDone = 0;   // in the format of PCRipDone
    int32_t encodeDone = 0;
    int32_t encodingOnCPU = 0;
    RipResult result;

    int64_t estimatedSize = 0;
    XStr fileName;   // relative to the output folder, without extension
    bool fileNameExists = false;
};
