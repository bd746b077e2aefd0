#pragma once

#include "cdrip/encoding/encode_jobs.h"
#include "cdrip/hdcd_search.h"
#include "cdrip/methods/ripper.h"
#include "cdrip/rip_log.h"

// One rip, from the first track to the summary. Used on the rip thread only.
class DiscRip : private RipListener
{
public:
    DiscRip(const RipContext &rip, const XStr &logText, std::atomic<double> &speed);

    // Returns false when the rip was aborted. Either way, complete files have their final names afterwards,
    // and incomplete ones are deleted.
    bool Run();

private:
    struct TrackAbandoned {   // thrown when the user skips the track or all its encoders have failed
    };

    struct StoppedBySetting {   // thrown when the profile ends the rip because of an insecure track
    };

    void Prepare();
    void RipTrack(size_t queueIndex);
    std::optional<TrackReadResult> ReadTrack();
    void ReadGapForImage();
    void WriteSilentGap();
    bool Accept(TrackReadResult &read);
    bool KeepBetterFiles(const TrackReadResult &read);
    bool GetsOtherAudio(const TrackReadResult &read) const;
    void ReportDifferingTracks();
    void ReportBetterFiles(const TrackReadResult &read);
    bool FindHDCD();
    void StoreResult(const TrackReadResult &readResult, bool accepted);
    void Finish();
    void LogErrors();
    XStr AddUnverifiedNote(const XStr &reason);
    void LogMissingFiles();
    void Abandon(bool byUser);
    // Messages about reading the current track.
    void AddError(const XStr &line);
    void AddInformation(const XStrList &lines, STErrorInfo::Kinds kind = STErrorInfo::Plain);

    void OnBlock(const RipBlockPointer &block) override;
    void OnPoll() override;
    void OnProgress(TrackStatus stage, int32_t progress) override;
    void OnSpeed(double speed) override { speed_ = speed; }
    void OnInformation(const XStr &line) override { AddInformation({line.c_str()}); }
    void OnLogSection(const XStrList &lines, const RipResult &result) override;

    const RipContext &rip_;
    std::atomic<double> &speed_;
    const XStr logText_;
    const bool lacksOffset_;   // the drive's read offset is not set, so it delivers shifted audio
    RipLog log_{rip_};
    clRipBlockPool pool_;
    std::optional<EncodeJobs> jobs_;
    std::optional<VerificationRecord> corrivexRecord_;   // empty when tracks are not verified

    EncodeJobs::TrackJobs *current_ = nullptr;   // the track that is being read
    size_t queueIndex_ = 0;                      // of that track
    std::vector<XFileName> rippedFiles_;         // for each output of the track that is being read
    STErrorInfo outputs_;                        // of that track, without messages
    std::optional<HDCDSearch> hdcdSearch_;       // of that track; empty if the profile does not write the tag
    int64_t missingGapBytes_ = 0;                // greater than 0 while the gap before that track is read
    bool wereFilesMoved_ = false;
    bool isShifted_ = false;   // the other rips of a saved track contain its audio at another place
    std::vector<std::optional<RipResult>> results_;   // of each track so far
    // Those with other audio than in an earlier rip, with their places in the queue.
    std::vector<std::pair<size_t, STErrorInfo>> differingTracks_;
    std::vector<VerificationRecordEntry> checksums_;   // one for each audio track of the disc
};
