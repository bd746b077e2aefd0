#pragma once

#include "cdrip/disc/track.h"
#include "metadata/disc_record.h"

// Plays a range of a disc. There is only one preview in the process. Only one thread may
// start and stop it at a time.

// Requests from the position and volume sliders of the window.
struct CDPreviewState {
    static constexpr int32_t NoSeek = -1;

    std::atomic<int32_t> seekPercent = NoSeek;
    // A negative value is a request for that volume in percent. The preview replaces
    // it by the current volume.
    std::atomic<int32_t> volumeExchange = 0;
};
CDPreviewState &GetCDPreviewState();

// Stops the current preview, sets the status of the track to Playing and starts a new one. PCRipDone and
// PCEncodeDone of the track are set to the played milliseconds × 256 + the percentage. At the end of the
// preview, the status becomes Idle. The track must exist until then, or until StopCDPreview.
void StartCDPreview(const XStr &driveName, uint32_t startLBA, uint32_t endLBA, const STMetaCDTOCs &tocs,
                    STCDTrack &track);
void StopCDPreview();        // waits until the preview has ended
XStr TakeCDPreviewError();   // why the last preview ended early, or an empty text; clears the error
void SetCDPreviewPaused(bool paused);
