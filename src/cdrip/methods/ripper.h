#pragma once

#include "cdrip/disc/track.h"
#include "cdrip/methods/frame_buffer.h"
#include "cdrip/verification/checksums.h"
#include "core/threads/waits.h"

// Who has a range read: the rip or the preview. Called on the reading thread.
class RipListener
{
public:
    virtual ~RipListener() = default;

    virtual void OnBlock(const RipBlockPointer &block) = 0;   // the audio, in order
    // Between any two commands to the drive, and while waiting for a free block. May throw to end the
    // reading.
    virtual void OnPoll() = 0;
    virtual void OnProgress(TrackStatus, int32_t /* PCRipDone */) {}
    virtual void OnSpeed(double /* multiple of real time */) {}
    virtual void OnInformation(const XStr &) {}
    virtual void OnLogSection(const XStrList &, const RipResult &) {}   // without a result after an error
};

struct RipRequest {
    CDDADrive Drive;
    const STMetaCDTOCs &TOCs;
    const RipSettings &Settings;
    clRipBlockPool &Pool;
    RipListener &Listener;
    FrameRange Range;
    XStr Name;                                    // "Track 3"
    const VerificationRecord *Record = nullptr;   // null: no verification
};

struct ReadStatistics {
    RipResult Result;
    uint32_t MatchedChecksum = 0;
    uint32_t CRC = 0;        // of the audio that was delivered
    int VerifiedTrack = 0;   // its place among the audio tracks, from 1; 0 without checksums
    VerificationRecordEntry Checksums = {};
    // So many frames at the ends of the track are not in the checksum that matched.
    int32_t UncheckedAtStart = 0;
    int32_t UncheckedAtEnd = 0;
};

// A ripping method reads one range, once. Failures are thrown as RipError.
class clRipperBASE
{
public:
    explicit clRipperBASE(const RipRequest &request);
    virtual ~clRipperBASE() = default;

    virtual ReadStatistics Rip() = 0;

protected:
    FrameRange AddBlock();   // waits for a free one
    std::vector<FrameState> Read(FrameRange frames, uint8_t *audio);
    int32_t PercentAt(int32_t frame) const;
    // Hands the blocks on that end before or at the frame.
    void Deliver(int32_t endFrame, TrackChecksums *checksums = nullptr);
    // The drive may have told somebody else that the disc was exchanged.
    void CheckDisc() { reader_.Drive().ExpectDisc(request_.TOCs.CDTocRawLBA); }

    // Looks for other pressings, and reads what their checksums need of the neighbouring tracks.
    void PrepareVerification();
    TrackChecksums BeginChecksums() const;
    ReadStatistics Verify(TrackChecksums &checksums) const;   // once they have had all the track
    // For methods that read once: what the checksum leaves out has to read the same again.
    ReadStatistics VerifyOnePass(TrackChecksums &checksums);

    const RipRequest request_;
    const RipSettings &settings_;
    RipListener &listener_;
    const ShiftedRange shifted_;
    ShiftedReader reader_;
    FrameBuffer buffer_;
    const KL::stopwatch watch_;

private:
    bool ReadsTheSame(FrameRange range, std::span<const uint8_t> audio);

    int64_t framesRead_ = 0;
    int track_ = 0;   // as Corrivex counts; 0 when the range is none of the disc's tracks
    std::vector<int32_t> pressingOffsets_;
    XMem before_;
    XMem after_;
};
