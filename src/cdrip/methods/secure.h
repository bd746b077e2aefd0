#pragma once

#include "cdrip/methods/drive_cache.h"
#include "cdrip/methods/frame_votes.h"
#include "cdrip/methods/ripper.h"

// Reads a track repeatedly and compares the reads. If Corrivex confirms the first pass, one is enough.
// Otherwise there are at least two, and a frame is "bad" if one of its reads failed, had C2 errors or
// differed. Bad frames are read again until one content leads by five votes (FrameVotes). Those that still
// differ at the limit are unrecoverable, unless just one content was read repeatedly. The track is kept in
// memory until the end.
class clRipperSecure : public clRipperBASE
{
public:
    explicit clRipperSecure(const RipRequest &request);

    TrackReadResult Rip() override;

private:
    enum class Voting { AllFrames, OpenFrames };

    TrackReadResult ReadAllPasses();
    void SpinUp();
    void ReadPass(TrackStatus stage);
    void ReadUltraPasses();
    bool HasReadTrack();
    void ReReadBadFrames();
    void SetUnrecoverable(std::vector<int32_t> frames);
    void ReadAndVote(FrameRange frames, Voting voting);
    void EmptyCache(const std::vector<FrameRange> &toReRead);
    TrackReadResult VerifyBuffer() const;
    bool IsUnchecked(int32_t frame, const TrackReadResult &readResult) const;   // by the matching checksum
    bool ConfirmUncheckedFrames(const TrackReadResult &readResult);
    int64_t CountSilentSamples() const;
    void WriteLogSection(const XStr &conclusion, const RipResult &result = {});

    bool IsOutOfTime() const;
    FrameVotes &VotesFor(int32_t frame) { return votes_[frame - shifted_.Frames.Start]; }

    DriveCache cache_;
    std::vector<FrameVotes> votes_;
    XMem latestRead_;
    std::vector<int32_t> cachedFrames_;   // read since the cache was emptied, and so possibly in it
    int passes_ = 0;
    int cleanPasses_ = 0;   // consecutive passes up to now that found no new bad frame
    int32_t badFrames_ = 0;
    bool laterPassFoundBadFrames_ = false;
    std::vector<int32_t> unrecoverable_;
};
