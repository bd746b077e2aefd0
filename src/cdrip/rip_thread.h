#pragma once

#include "cdrip/disc/track.h"
#include "cdrip/rip_status.h"
#include "core/process/named_event.h"
#include "core/threads/abort.h"
#include "core/threads/threads.h"
#include "metadata/disc_record.h"

// Rips the queued tracks of a disc on its own thread. The window shows the progress by polling the track
// records and the status record, which must outlive the rip.
class clTrdRip
{
public:
    ~clTrdRip() { Abort(); }

    // Called once at the end of every rip, on the rip thread. By then all files have their final names, and
    // every track is idle, complete or failed.
    std::function<void(bool aborted)> OnFinished;

    std::atomic<double> RippingSpeed = 0;   // as a multiple of real time
    // The GetTickCountMs at the start of the rip. Nothing reads it so far.
    std::atomic<uint32_t> RipElapsedTime = 0;

    // Cancels a rip that is still running, then rips the tracks whose status is Queued. The text is written
    // to the log after the table of contents.
    void Rip(const XStr &driveName, const std::vector<STCDTrack *> &tracks, const DiscRecord &disc,
             frmMain &status, const XStr &logText = {});

    // These two return at once. Tracks that are already complete keep their files.
    void Cancel();
    void SkipTrack();   // skips the track that is being read
    void Join() { RippingThread.join(); }

private:
    void Abort();

    std::vector<STCDTrack *> queued_;
    KL::aborter aborter_;
    std::optional<NamedEvent> quit_;   // the same for worker processes, which open it by its name
    // Not Abortable, because the rip still has to clean up after a cancel.
    KL::thread RippingThread{"CDDA Main Ripping Thread"};
};
