#pragma once

#include "cdrip/encoding/encode_job.h"
#include "engine/batch.h"

#include <list>
#include <map>

// The encode jobs of a rip. Tracks are encoded while later ones are read, in a limited number of CPU slots.
// Used on the rip thread only.
class EncodeJobs
{
public:
    // The jobs of one track, one for each of its outputs.
    struct TrackJobs {
        STCDTrack &Record;
        std::vector<size_t> Slots = {};
        std::list<clCPUEncoder> Jobs = {};
        bool IsBeingRead = true;
        bool WasAccepted = false;   // read without failing, and good enough for the profile

        bool AreAllFinished() const;
        bool AreAllComplete() const;   // finished, with the files that they should leave
    };

    explicit EncodeJobs(const RipContext &rip);   // begins a batch for each encoder

    TrackJobs &Start(size_t queueIndex);   // waits for free slots
    // Updates the progress of all tracks, and finishes those that are completely read and encoded.
    void Poll();
    void WaitForAll();
    void StopAll();

    size_t SlotCount() const { return slotIsTaken_.size(); }
    std::map<size_t, clsBatchConversion> &Batches() { return batches_; }   // by STTrackEncoder::EncoderIndex

private:
    void ShowProgress(TrackJobs &track) const;
    void FinishTrack(TrackJobs &track);

    const RipContext &rip_;
    std::map<size_t, clsBatchConversion> batches_;
    std::vector<bool> slotIsTaken_;
    std::list<TrackJobs> running_;
};
