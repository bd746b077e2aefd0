/*
 * Computes the checksums of a track while its audio is read, and compares them with the database
 * record. FindPressingOffsets first searches the audio around one frame for shifts at which other
 * pressings match. The constructor of TrackChecksums takes such offsets and sets up one sum for
 * each, Add feeds all sums with the audio, and Entry and Verify use them once everything has been
 * added.
 */
#include "cdrip/verification/checksums.h"

#include "cdrip/rip_results.h"
#include "core/byte_order.h"

#include <algorithm>

#include <zlib.h>

namespace
{

// Corrivex stores the checksum of this frame of each track, by which other pressings are found.
constexpr int32_t SearchedFrame = 450;
// Each offset costs another CRC over nearly the whole track.
constexpr size_t MaxPressings = 16;

// The sum of all samples, each multiplied by its position.
uint32_t FrameChecksum(const uint8_t *frame)
{
    // Wraps around at 32 bits. Positions count from 1, so that the first sample matters, too.
    uint32_t sum = 0;
    for (uint32_t i = 0; i < CDSamplesPerFrame; ++i)
        sum += ReadLittleEndian(frame + i * CDBytesPerSample) * (i + 1);
    return sum;
}

// Returns the part of the bytes at this position that lies between start and end.
std::span<const uint8_t> Overlap(int64_t position, std::span<const uint8_t> bytes, int64_t start, int64_t end)
{
    // A piece of 50 bytes at position 100 and a range from 120 to 200 give the bytes 20 to 50 of
    // the piece. If the two do not meet, both limits are clamped to the same value and the part is
    // empty.
    const int64_t from = std::clamp<int64_t>(start - position, 0, std::ssize(bytes));
    const int64_t to = std::clamp<int64_t>(end - position, from, std::ssize(bytes));
    return bytes.subspan(from, to - from);
}

}   // namespace

std::vector<int32_t> FindPressingOffsets(const VerificationRecord &record, int track, FrameRange range,
                                         clCDDA &drive, int32_t driveOffset)
{
    std::vector<uint32_t> wanted;
    // Tracks count from 1. A checksum of 0 means that there is none.
    for (const VerificationRecord::Pressing &pressing : record.Pressings)
        if (track <= std::ssize(pressing.Tracks) && pressing.Tracks[track - 1].Frame450Checksum != 0)
            wanted.push_back(pressing.Tracks[track - 1].Frame450Checksum);
    // The whole frames of the drive offset are applied here, the remaining samples below. With 588
    // samples per frame, an offset of 667 moves the middle by 1 frame and leaves 79 samples.
    const int32_t middle = range.Start + SearchedFrame + driveOffset / CDSamplesPerFrame;
    XMem audio(2 * PressingMarginFrames * CDBytesPerFrame);
    if (wanted.empty() || range.Count() <= SearchedFrame + PressingMarginFrames ||
        drive.ReadFrames({middle - PressingMarginFrames, middle + PressingMarginFrames}, audio.data()) !=
            clCDDA::ReadStatus::Done)
        return {};

    std::vector<int32_t> offsets;
    // The limit is one frame below the margin, because a whole frame is read from each shifted
    // position and must still lie in the buffer.
    for (int32_t distance = 0; distance < (PressingMarginFrames - 1) * CDSamplesPerFrame; ++distance) {
        // Going outwards from the middle finds the smallest shifts first, so these are kept if
        // there are too many.
        for (const int32_t shift : {-distance, distance}) {
            const uint32_t checksum = FrameChecksum(&audio[audio.size() / 2] + shift * CDBytesPerSample);
            const int32_t offset = shift - driveOffset % CDSamplesPerFrame;
            // Erasing comes first, so that a checksum found at offset 0, our own pressing, is also
            // used up. It removes all equal checksums, so pressings that share one yield a single
            // offset.
            if (std::erase(wanted, checksum) > 0 && offset != 0 && offsets.size() < MaxPressings)
                offsets.push_back(offset);
        }
    }
    return offsets;
}

TrackChecksums::TrackChecksums(int32_t frames, bool isFirstTrack, bool isLastTrack,
                               const std::vector<int32_t> &pressingOffsets)
{
    const int64_t start = (isFirstTrack ? ExcludedEdgeFrames : 0) * CDBytesPerFrame;
    const int64_t end = int64_t{frames - (isLastTrack ? ExcludedEdgeFrames : 0)} * CDBytesPerFrame;
    // Other methods rely on this order: first the whole track, then the track without its excluded
    // edges, then the shifted ranges.
    sums_ = {{0, int64_t{frames} * CDBytesPerFrame}, {start, end}};
    // A shifted range can begin before the track or end after it. Its CRC is complete only if Add
    // also gets that neighbouring audio.
    for (const int32_t offset : pressingOffsets)
        sums_.push_back({start + offset * CDBytesPerSample, end + offset * CDBytesPerSample, offset});
}

// The CRCs continue from call to call, so the pieces must arrive in order, without gaps or
// repetitions.
void TrackChecksums::Add(int64_t position, std::span<const uint8_t> bytes)
{
    for (Sum &sum : sums_)
        if (const auto part = Overlap(position, bytes, sum.Start, sum.End); !part.empty())
            sum.CRC = static_cast<uint32_t>(crc32_z(sum.CRC, part.data(), part.size()));
    const auto keep = [&](XMem &copy, int64_t start, int64_t end) {
        // Limited to the track, so that neighbouring audio is not kept.
        const auto part = Overlap(position, bytes, std::max<int64_t>(start, 0), std::min(end, sums_[0].End));
        copy.insert(copy.end(), part.begin(), part.end());
    };
    constexpr int64_t frameStart = SearchedFrame * CDBytesPerFrame;
    constexpr int64_t maxUncheckedBytes = (ExcludedEdgeFrames + PressingMarginFrames) * CDBytesPerFrame;
    keep(frame450_, frameStart, frameStart + CDBytesPerFrame);
    keep(start_, 0, maxUncheckedBytes);
    keep(end_, sums_[0].End - maxUncheckedBytes, sums_[0].End);
}

VerificationRecordEntry TrackChecksums::Entry() const
{
    // The frame is incomplete if the track is too short. The 0 then marks the checksum as missing.
    return {0, sums_[1].Checksum(),
            frame450_.size() == CDBytesPerFrame ? FrameChecksum(frame450_.data()) : 0};
}

TrackMatch TrackChecksums::Verify(const VerificationRecord &record, int track) const
{
    const auto countFrames = [](int64_t bytes) {
        // Rounds up, so 120 uncovered bytes count as 1 frame. A range that reaches beyond the
        // track gives 0.
        return static_cast<int32_t>(std::max<int64_t>(bytes + CDBytesPerFrame - 1, 0) / CDBytesPerFrame);
    };
    // Skips the sum of the whole track. The unshifted sum is tried first, so an exact match is
    // preferred to another pressing.
    for (const Sum &sum : std::span(sums_).subspan(1)) {
        const VerificationMatch match = LookupVerificationConfidence(record, track, sum.Checksum());
        if (RipResult{match.Confidence}.IsVerified())
            return {match, sum.PressingOffset, countFrames(sum.Start), countFrames(sums_[0].End - sum.End)};
    }
    // Nothing matched, so the answer for the unshifted audio is returned, whether it differs or is
    // unknown.
    return {LookupVerificationConfidence(record, track, sums_[1].Checksum())};
}
