#pragma once

#include "cdrip/methods/drive_cache.h"
#include "cdrip/methods/frame_votes.h"
#include "cdrip/methods/ripper.h"

// Reads a track until every frame is certain, or known not to be. The track stays in memory until then.
class clRipperSecure : public clRipperBASE
{
public:
    explicit clRipperSecure(const RipRequest &request);

    ReadStatistics Rip() override;

private:
    enum class Voters { All, OpenFrames };

    ReadStatistics ReadUntilCertain();
    void SpinUp();
    void ReadPass(TrackStatus stage);
    void ReadUltraPasses();
    void ReReadBadFrames();
    void GiveUpOn(std::vector<int32_t> frames);
    void Vote(FrameRange frames, Voters voters);
    void EmptyCache(const std::vector<FrameRange> &wanted);
    ReadStatistics VerifyBuffer() const;
    bool IsUnchecked(int32_t frame, const ReadStatistics &statistics) const;   // by the matching checksum
    bool ConfirmUncheckedFrames(const ReadStatistics &statistics);
    void WriteLogSection(const XStr &conclusion, const RipResult &result = {});

    bool IsOutOfTime() const;
    FrameVotes &VotesFor(int32_t frame) { return votes_[frame - shifted_.Frames.Start]; }

    DriveCache cache_;
    std::vector<FrameVotes> votes_;
    XMem reading_;
    std::vector<int32_t> lastRead_;   // the frames that the latest pass or round got, and so may be cached
    int passes_ = 0;
    int cleanPasses_ = 0;   // the latest ones, which found no new bad frame
    int32_t badFrames_ = 0;
    bool laterPassFoundBadFrames_ = false;
    bool cacheRemained_ = false;
    std::vector<int32_t> unrecoverable_;
};
