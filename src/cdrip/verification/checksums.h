#pragma once

#include "cdrip/drive/cdda.h"
#include "cdrip/verification/corrivex.h"

// Other pressings of a disc contain the same audio, shifted by up to this many frames.
constexpr int32_t PressingMarginFrames = 5;
// The checksums exclude this many frames at both ends of a disc, because not every drive can read them.
constexpr int32_t ExcludedEdgeFrames = 10;

// Finds other pressings: searches the audio around frame 450 of the track for a checksum that the database
// has for that frame. Returns their offsets in samples from the ripped audio.
std::vector<int32_t> FindPressingOffsets(const VerificationRecord &record, int track, FrameRange range,
                                         clCDDA &drive, int32_t driveOffset);

struct TrackMatch : VerificationMatch {
    int32_t PressingOffset = 0;   // as in RipResult
    // The number of frames at each end of the track that the matching checksum does not include.
    int32_t UncheckedAtStart = 0;
    int32_t UncheckedAtEnd = 0;
};

// Computes the checksums of a track while it is being read.
class TrackChecksums
{
public:
    TrackChecksums(int32_t frames, bool isFirstTrack, bool isLastTrack,
                   const std::vector<int32_t> &pressingOffsets);

    // Adds samples in ascending order. The position is in bytes from the start of the track, and may be
    // negative.
    void Add(int64_t position, std::span<const uint8_t> bytes);

    uint32_t CRC() const { return sums_[0].CRC; }   // of the whole track
    VerificationRecordEntry Entry() const;
    TrackMatch Verify(const VerificationRecord &record, int track) const;   // compares with all pressings
    // The audio at the ends of the track that a checksum may not include.
    const XMem &StartAudio() const { return start_; }
    const XMem &EndAudio() const { return end_; }

private:
    struct Sum {
        int64_t Start;
        int64_t End;
        int32_t PressingOffset = 0;
        uint32_t CRC = 0;

        uint32_t Checksum() const { return std::max(CRC, 1u); }   // 0 means that there is no checksum
    };

    std::vector<Sum> sums_;   // the whole track, this pressing, the other pressings
    XMem frame450_;
    XMem start_;
    XMem end_;
};
