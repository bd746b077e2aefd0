#pragma once

#include "cdrip/disc/track.h"
#include "cdrip/methods/frame_buffer.h"
#include "cdrip/verification/checksums.h"
#include "core/threads/waits.h"

// Receives what a ripping method reads. A rip and a preview implement it. Called on the reading thread.
class RipListener
{
public:
    virtual ~RipListener() = default;

    virtual void OnBlock(const RipBlockPointer &block) = 0;   // the audio, in order
    // Called between commands to the drive, and while waiting for a free block. May throw to stop reading.
    virtual void OnPoll() = 0;
    virtual void OnProgress(TrackStatus, int32_t /* PCRipDone */) {}
    virtual void OnSpeed(double /* multiple of real time */) {}
    virtual void OnInformation(const XStr &) {}
    virtual void OnLogSection(const XStrList &, const RipResult &) {}   // the result is empty after an error
};

struct RipRequest {
    CDDADrive Drive;
    const STMetaCDTOCs &TOCs;
    const RipSettings &Settings;
    clRipBlockPool &Pool;
    RipListener &Listener;
    FrameRange Range;
    XStr Name;                                            // "Track 3"
    const VerificationRecord *CorrivexRecord = nullptr;   // null: the track is not verified
};

struct TrackReadResult {
    RipResult Result;
    uint32_t MatchedChecksum = 0;
    uint32_t CRC = 0;        // of the audio that was delivered
    int VerifiedTrack = 0;   // counted from 1 among the audio tracks; 0 without checksums
    VerificationRecordEntry Checksums = {};
    // The number of frames at each end of the track that the matching checksum does not include.
    int32_t UncheckedAtStart = 0;
    int32_t UncheckedAtEnd = 0;
    // The track only counts as insecure because repeated reads may have come from the drive's cache.
    bool IsOnlyCacheDoubted = false;
    bool HasUnreadFrames = false;   // all attempts to read them failed
    int32_t FaultyFrames = 0;       // as in RippedAudio
    bool HasUnmendedGaps = false;
};

// The base of the ripping methods. An object reads one range of the disc, or throws RipError.
class clRipperBASE
{
public:
    explicit clRipperBASE(const RipRequest &request);
    virtual ~clRipperBASE() = default;

    virtual TrackReadResult Rip() = 0;

protected:
    FrameRange AddBlock();   // waits for a free block; returns the frames that it has room for
    std::vector<FrameState> Read(FrameRange frames, uint8_t *audio);
    int32_t PercentAt(int32_t frame) const;
    // Passes the blocks that end at or before this frame to the listener.
    void Deliver(int32_t endFrame, TrackChecksums *checksums = nullptr);
    // Throws if the disc was exchanged. The drive reports that only once, and maybe to another program.
    void CheckDisc() { reader_.Drive().ExpectDisc(request_.TOCs.CDTocRawLBA); }

    // Searches for other pressings, and reads the audio of neighbouring tracks that their checksums include.
    void PrepareVerification();
    TrackChecksums BeginChecksums() const;
    TrackReadResult Verify(TrackChecksums &checksums) const;   // after the whole track has been added
    // For methods that read once: also reads the frames again that the checksum does not include.
    TrackReadResult VerifyOnePass(TrackChecksums &checksums);

    const RipRequest request_;
    const RipSettings &settings_;
    RipListener &listener_;
    const ShiftedRange shifted_;
    ShiftedReader reader_;
    FrameBuffer buffer_;
    bool cacheNotEmptied_ = false;   // so a repeated read may have come from the drive's cache
    const KL::stopwatch watch_;

private:
    bool ReReadMatches(FrameRange range, std::span<const uint8_t> audio);

    int64_t framesRead_ = 0;
    int track_ = 0;   // counted from 1 among the audio tracks; 0 when the range is not a track
    std::vector<int32_t> pressingOffsets_;
    XMem before_;   // the audio before and after the track
    XMem after_;
};
