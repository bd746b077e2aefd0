/*
 * Provides the steps that the ripping methods share, from waiting for a free block to comparing
 * the finished track with the database. A method calls PrepareVerification before it creates
 * checksums, because the track number, the pressing offsets and the audio around the track are
 * inputs to them. It then adds blocks, reads into them and delivers them. The checksums get the
 * audio either during delivery or from a visit to the buffer, and are evaluated when the track is
 * complete.
 */
#include "cdrip/methods/ripper.h"

#include "cdrip/drive/tables.h"
#include "cdrip/methods/drive_cache.h"

#include <algorithm>
#include <utility>

clRipperBASE::clRipperBASE(const RipRequest &request)
    : request_(request), settings_(request.Settings), listener_(request.Listener),
      shifted_(request.Range, settings_.SampleOffset),
      reader_(request.Drive, request.TOCs, request.Range, settings_), buffer_(shifted_, request.Pool)
{
    const FrameRange range = request.Range;
    if (range.Start < 0 || range.Count() == 0 || range.End > reader_.Audio().End)
        throw RipError(
            XStr::Printf(L"%s: Cannot rip from LBA %d to LBA %d", request.Name, range.Start, range.End));
    reader_.OnPoll = [this] { listener_.OnPoll(); };
}

FrameRange clRipperBASE::AddBlock()
try {
    // The pool has a free block again once others release theirs, so this polls until then.
    // checkAbort and OnPoll are the ways out of the wait.
    for (;;) {
        if (const std::optional<FrameRange> frames = buffer_.TryAddBlock())
            return *frames;
        KL::checkAbort();
        listener_.OnPoll();
    }
} catch (const std::bad_alloc &) {
    throw RipError(L"Error retrieving free memory block");
}

std::vector<FrameState> clRipperBASE::Read(FrameRange frames, uint8_t *audio)
{
    constexpr double minMeasuringSeconds = 1.5;
    std::vector<FrameState> states = reader_.Read(frames, audio);
    // Resetting the flag here keeps the message from being repeated for each later read.
    if (std::exchange(reader_.C2WasRefused, false))
        listener_.OnInformation(L"The drive refuses to report C2 errors: reading without them.");
    framesRead_ += frames.Count();
    // This is the average since the object was created, including pauses. 1500 frames are 20
    // seconds of audio, so reading them in 2 seconds gives a speed of 10. Very short times are
    // left out because the average would jump.
    if (const double seconds = watch_.elapsed(); seconds > minMeasuringSeconds)
        listener_.OnSpeed(static_cast<double>(framesRead_) / CDFramesPerSecond / seconds);
    return states;
}

int32_t clRipperBASE::PercentAt(int32_t frame) const
{
    return (frame - shifted_.Frames.Start) * 100 / shifted_.Frames.Count();
}

void clRipperBASE::Deliver(int32_t endFrame, TrackChecksums *checksums)
{
    // The checksums see a block before the listener does, and they see exactly the audio that is
    // delivered.
    buffer_.PopUntil(endFrame, [&](int64_t position, const RipBlockPointer &block) {
        if (checksums)
            checksums->Add(position, block->Audio);
        listener_.OnBlock(block);
    });
}

void clRipperBASE::PrepareVerification()
{
    const FrameRange range = request_.Range;
    const std::vector<FrameRange> tracks = AudioTrackRanges(request_.TOCs);
    const auto track = std::ranges::find(tracks, range);
    // track_ stays 0 here, which makes Verify skip the comparison. The range has to equal a whole
    // audio track; a part of one is not compared.
    if (!request_.CorrivexRecord || track == tracks.end())
        return;
    track_ = static_cast<int>(track - tracks.begin()) + 1;
    if (!settings_.NoCVDiffPressing)
        pressingOffsets_ = FindPressingOffsets(*request_.CorrivexRecord, track_, range, reader_.Drive(),
                                               settings_.SampleOffset);
    // The audio around the track is only needed for shifted pressings. Without them, both buffers
    // stay empty and add nothing to the checksums.
    if (!pressingOffsets_.empty()) {
        after_ = reader_.ReadShifted({range.End, range.End + PressingMarginFrames});
        before_ = reader_.ReadShifted({range.Start - PressingMarginFrames, range.Start});
    }
}

TrackChecksums clRipperBASE::BeginChecksums() const
{
    TrackChecksums checksums(request_.Range.Count(), track_ == 1,
                             track_ == CountAudioTracks(request_.TOCs.CDTocCDExtraLBA), pressingOffsets_);
    // Positions count from the start of the track, so the audio before it has negative ones and
    // ends right at 0.
    checksums.Add(-std::ssize(before_), before_);
    return checksums;
}

TrackReadResult clRipperBASE::Verify(TrackChecksums &checksums) const
{
    if (track_ == 0) {
        // This audio is not compared. If the disc has no record at all, the result says so.
        const VerificationRecord *const record = request_.CorrivexRecord;
        const bool isMissing = record && record->Result != VerificationRecord::Status::Found;
        return {.Result = {.Confidence = isMissing ? RipResult::NotInDatabase : 0}, .CRC = checksums.CRC()};
    }
    // The audio after the track continues at the position where the track ends, so this must come
    // after all of its blocks.
    checksums.Add(shifted_.Bytes, after_);
    const TrackMatch match = checksums.Verify(*request_.CorrivexRecord, track_);
    return {.Result = {.Confidence = match.Confidence, .PressingOffset = match.PressingOffset},
            .MatchedChecksum = match.Checksum,
            .CRC = checksums.CRC(),
            .VerifiedTrack = track_,
            .Checksums = checksums.Entry(),
            .UncheckedAtStart = match.UncheckedAtStart,
            .UncheckedAtEnd = match.UncheckedAtEnd};
}

TrackReadResult clRipperBASE::VerifyOnePass(TrackChecksums &checksums)
{
    TrackReadResult readResult = Verify(checksums);
    const FrameRange range = request_.Range;
    const auto start = std::span(checksums.StartAudio()).first(readResult.UncheckedAtStart * CDBytesPerFrame);
    const auto end = std::span(checksums.EndAudio()).last(readResult.UncheckedAtEnd * CDBytesPerFrame);
    // The start is checked first, and when it differs, the end is not read again. An end without
    // unchecked frames counts as matching without any read.
    if (ReReadMatches({range.Start, range.Start + readResult.UncheckedAtStart}, start) &&
        ReReadMatches({range.End - readResult.UncheckedAtEnd, range.End}, end)) {
        if (cacheNotEmptied_)
            listener_.OnInformation(L"Corrivex does not check the outermost frames of a disc. The drive's "
                                    L"cache could not be emptied, so reading them again confirms nothing.");
        return readResult;
    }
    // The frames that the checksum does not include are unreliable, so the track does not count as accurate.
    readResult.Result.Confidence *= -1;
    listener_.OnInformation(L"Corrivex does not check the outermost frames of a disc, and here they read "
                            L"differently each time. The method Secure (Options > Ripping Method) may help.");
    return readResult;
}

bool clRipperBASE::ReReadMatches(FrameRange range, std::span<const uint8_t> audio)
{
    if (range.Count() == 0)
        return true;
    // The offset can make a range of one frame touch two frames of the disc, and both have to
    // leave the cache.
    const FrameRange frames = ShiftedRange(range, settings_.SampleOffset).Frames;
    // With an offset, the range may reach beyond the disc's audio. If that ends at 1000 and the
    // range at 1001, frame 999 is taken as the last one read.
    if (!DriveCache(reader_, shifted_.Frames, settings_.DriveCacheKB)
             .Evict({frames}, std::clamp(frames.End, 1, reader_.Audio().End) - 1))
        cacheNotEmptied_ = true;
    return std::ranges::equal(reader_.ReadShifted(range), audio);
}
