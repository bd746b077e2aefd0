#pragma once

#include "cdrip/drive/cdda.h"
#include "cdrip/verification/corrivex.h"

// Other pressings of a disc hold the same audio, moved by up to this many frames.
constexpr int32_t PressingMarginFrames = 5;
// The checksums leave out so many frames at both ends of a disc, which not every drive can read.
constexpr int32_t UncheckedFrames = 10;

// Searches the ten frames around frame 450 of a track for the frame-450 checksums of the record. Gives by how
// many samples the audio of other pressings is moved against what is ripped with that offset; 16 at most.
std::vector<int32_t> FindPressingOffsets(const VerificationRecord &record, int track, FrameRange range,
                                         clCDDA &drive, int32_t driveOffset);

struct TrackMatch : VerificationMatch {
    // So many frames at the ends of the track are not in the checksum that matched.
    int32_t UncheckedAtStart = 0;
    int32_t UncheckedAtEnd = 0;
};

// The checksums of a track, computed as its samples pass.
class TrackChecksums
{
public:
    TrackChecksums(int32_t frames, bool isFirstTrack, bool isLastTrack,
                   const std::vector<int32_t> &pressingOffsets);

    // Samples in rising order. The position counts bytes from the track's start, and is negative before it.
    void Add(int64_t position, std::span<const uint8_t> bytes);

    uint32_t CRC() const { return sums_[0].CRC; }   // of all the track
    VerificationRecordEntry Entry() const;
    TrackMatch Verify(const VerificationRecord &record, int track) const;   // over all pressings
    // The audio at the ends of the track, as far as checksums can leave it out.
    const XMem &Start() const { return start_; }
    const XMem &End() const { return end_; }

private:
    struct Sum {
        int64_t Start;
        int64_t End;
        uint32_t CRC = 0;

        uint32_t Checksum() const { return std::max(CRC, 1u); }
    };

    std::vector<Sum> sums_;   // the whole track, this pressing, the other pressings
    XMem frame450_;
    XMem start_;
    XMem end_;
};
