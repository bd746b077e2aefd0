#pragma once

#include "cdrip/disc/track.h"
#include "cdrip/rip_status.h"
#include "core/threads/abort.h"
#include "core/threads/threads.h"
#include "metadata/disc_record.h"

// Rips the queued tracks of a disc on a thread of its own. The window follows it by polling the track records
// and the status record, which must outlive the rip.
class clTrdRip
{
public:
    ~clTrdRip() { aborter_.set(); }

    // Called once at the end of every rip, on its thread. By then the files are on the disk under their
    // final names and every track is idle, complete or failed.
    std::function<void(bool aborted)> OnFinished;

    std::atomic<double> RippingSpeed = 0;       // as a multiple of real time
    std::atomic<uint32_t> RipElapsedTime = 0;   // GetTickCountMs when the first track was begun

    // Ends a rip that still runs, then starts on the tracks whose status is Queued. The text goes into the
    // log behind the table of contents.
    void Rip(const XStr &driveName, const std::vector<STCDTrack *> &tracks, const STMetaCDTOCs &tocs,
             frmMain &status, const XStr &logText = {});

    // Neither of these two waits. Tracks that are complete by then keep their files.
    void Cancel();
    void SkipTrack();   // the one that is being read
    void Join() { RippingThread.join(); }

private:
    std::vector<STCDTrack *> queued_;
    KL::aborter aborter_;
    KL::thread RippingThread{"CDDA Main Ripping Thread"};   // its function runs to its end also when aborted
};
