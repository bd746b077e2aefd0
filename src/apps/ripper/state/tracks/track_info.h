#pragma once

#include "apps/ripper/state/tracks/columns.h"
#include "cdrip/disc/track_list.h"

// A track as the window last read it from the disc model, which other threads go on changing.
struct TrackInfo {
    explicit TrackInfo(const CDDATrack &track);
    void readProgress();
    void readTags();

    int rating() const { return static_cast<int>(tags.GetValue(L"Rating").ToInt64()); }
    XStr text(TrackColumn column) const;
    // What the column is sorted and summed by; nothing for a column of text.
    std::optional<int64_t> quantity(TrackColumn column) const;

    const CDDATrack *record;
    int number;
    bool isAudio;
    bool checked;
    NTag tags;   // without pictures

    TrackStatus status = TrackStatus::Idle;
    int32_t ripDone = 0;   // packed as PCRipDone
    int32_t encodeDone = 0;
    int32_t encodingOnCPU = 0;
    RipResult result;

    int64_t estimatedSize = 0;
    XStr fileName;   // below the output folder, without an extension
    bool fileNameExists = false;
};
