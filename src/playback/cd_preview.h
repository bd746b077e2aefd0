#pragma once

#include "cdrip/disc/track.h"
#include "metadata/disc_record.h"

// Plays a range of a disc, one at a time in the process. Start and stop it from one thread at a time.

// The requests of the window's sliders.
struct CDPreviewState {
    static constexpr int32_t NoSeek = -1;

    std::atomic<int32_t> seekPercent = NoSeek;
    // Negative: a request for that volume in percent. Otherwise the volume, as the preview tells it.
    std::atomic<int32_t> volumeExchange = 0;
};
CDPreviewState &GetCDPreviewState();

// Stops what plays, sets the track's status to Playing and starts. PCRipDone and PCEncodeDone of the track
// tell the milliseconds played × 256 + the percentage; however the preview ends, the status becomes Idle.
// The track must live until then, or until StopCDPreview.
void StartCDPreview(const XStr &driveName, uint32_t startLBA, uint32_t endLBA, const STMetaCDTOCs &tocs,
                    STCDTrack &track);
void StopCDPreview();        // waits for the end
XStr TakeCDPreviewError();   // why the last preview ended early, once; otherwise empty
void SetCDPreviewPaused(bool paused);
