/*
 * Reads a track several times and lets the reads of each frame vote on its content. The buffer
 * holds the whole track until the end, since any pass may still replace a frame by a content with
 * more votes. A database match after the first pass can end the work early; otherwise a second
 * pass, optional further passes and rounds over the frames still in doubt follow. Before frames
 * are read again, they are evicted from the drive's cache, based on a list of the frames read
 * since the last eviction. The votes, the count of bad frames and the cache flag together decide
 * the final status.
 */
#include "cdrip/methods/secure.h"

#include <algorithm>

namespace
{

// Reading this many frames takes less time than seeking past them.
constexpr int32_t MaxGapToReadThrough = 16;

// The speeds of the passes from the third on, in rotation. A defect that causes the same wrong read each time
// at one speed may not do so at another.
constexpr int VariedSpeeds[] = {8, 16, 4};

// Converts frame numbers in ascending order to ranges. Ranges that are at most `gap` frames apart are joined.
std::vector<FrameRange> ToRanges(const std::vector<int32_t> &frames, int32_t gap = 0,
                                 int32_t maxLength = INT32_MAX)
{
    // Frames 3, 4 and 9 become 3 to 5 and 9 to 10, with exclusive ends. With a gap of 4 they
    // become one range, 3 to 10, since 9 - 5 is not above 4. A range never gets longer than
    // maxLength.
    std::vector<FrameRange> ranges;
    for (const int32_t frame : frames) {
        if (ranges.empty() || frame - ranges.back().End > gap || frame - ranges.back().Start >= maxLength)
            ranges.push_back({frame, frame});
        ranges.back().End = frame + 1;
    }
    return ranges;
}

}   // namespace

clRipperSecure::clRipperSecure(const RipRequest &request)
    : clRipperBASE(request), cache_(reader_, shifted_.Frames, settings_.DriveCacheKB),
      votes_(shifted_.Frames.Count()), latestRead_(sizeof STRipBlock::Data)
{
}

TrackReadResult clRipperSecure::Rip()
try {
    const TrackReadResult readResult = ReadAllPasses();
    // This comes before the log and the delivery, so audio from an exchanged disc is reported as
    // an error and not passed on.
    CheckDisc();
    const XStr text = MakeRipResultText(readResult.Result, readResult.MatchedChecksum);
    WriteLogSection(XStr::Printf(L"CRC32: %s   %s", XStr::Hex32(readResult.CRC), text), readResult.Result);
    Deliver(shifted_.Frames.End);
    return readResult;
} catch (const RipError &error) {
    WriteLogSection(L"Error: " + XStr::FromUTF8(error.what()));
    throw;
}

TrackReadResult clRipperSecure::ReadAllPasses()
{
    listener_.OnProgress(TrackStatus::FirstPass, 0);
    SpinUp();
    PrepareVerification();
    reader_.UseC2 = settings_.UseC2;
    ReadPass(TrackStatus::FirstPass);
    TrackReadResult readResult = VerifyBuffer();
    // The match covers all frames but the outermost ones. If those also read the same again, no
    // second pass is needed. If not, the votes from this check remain and count in the later
    // passes.
    if (readResult.Result.IsVerified() && ConfirmUncheckedFrames(readResult)) {
        readResult.Result.Secure = SecureStatus::Secure;
        return readResult;
    }

    reader_.Drive().SetSpeed(settings_.RipSpeedSecurePass2);
    ReadPass(TrackStatus::SecondPass);
    if (settings_.UltraEnabled)
        ReadUltraPasses();
    if (!HasReadTrack() && !settings_.SecureCancelIfInsecure)   // otherwise, it also cancels the disc
        throw RipError(L"No frame could be read");
    // Without bad frames, every read returned the content that is already in the buffer, so the
    // first result still holds. Re-reading or interpolation may change the buffer, so it is
    // verified anew.
    if (badFrames_ > 0) {
        ReReadBadFrames();
        readResult = VerifyBuffer();
        // The matching checksum says nothing about these frames, so the track does not count as accurate.
        if (readResult.Result.IsVerified() && std::ranges::any_of(unrecoverable_, [&](int32_t frame) {
                return IsUnchecked(frame, readResult);
            }))
            readResult.Result.Confidence *= -1;
    }
    // Bad frames that were all recovered lower the status by one step only. Unrecoverable frames,
    // or a cache that could not be emptied, make the track insecure.
    readResult.Result.Secure = !unrecoverable_.empty() || cacheNotEmptied_ ? SecureStatus::Insecure
                               : badFrames_ > 0 ? SecureStatus::SecureAfterReReading
                                                : SecureStatus::Secure;
    readResult.IsOnlyCacheDoubted = badFrames_ == 0 && cacheNotEmptied_;
    readResult.FaultyFrames = static_cast<int32_t>(unrecoverable_.size());
    const auto neverRead = std::ranges::count_if(
        unrecoverable_, [this](int32_t frame) { return VotesFor(frame).WasNeverRead(); });
    readResult.HasUnreadFrames = neverRead > 0;
    // True only if no bad frame was recovered and at least one was never read. With 3 bad and 2
    // unrecoverable frames it is false.
    readResult.HasUnmendedGaps = neverRead > 0 && readResult.FaultyFrames == badFrames_;
    return readResult;
}

void clRipperSecure::SpinUp()
{
    const FrameRange range = request_.Range;
    // The time counts from the creation of the object. The track is read from its start again if
    // it is too short to fill the time, and the audio is discarded without a vote.
    for (int32_t start = range.Start; watch_.elapsed() * 1000 < settings_.SpinUpMs;) {
        const FrameRange frames{start, std::min(start + clCDDA::FramesPerCommand, range.End)};
        listener_.OnPoll();
        reader_.Drive().ReadFrames(frames, latestRead_.data());
        start = frames.End < range.End ? frames.End : range.Start;
    }
}

void clRipperSecure::ReadPass(TrackStatus stage)
{
    ++passes_;
    const int32_t badBefore = badFrames_;
    const auto showProgress = [&](int32_t frame) {
        int32_t progress = PercentAt(frame);
        if (stage == TrackStatus::UltraPasses) {
            // The flag stays set for the passes that follow, so the display keeps showing that a
            // later pass found something.
            laterPassFoundBadFrames_ |= badFrames_ > badBefore;
            progress |= std::min(passes_, 255) << RipProgress::UltraPassShift |
                        (laterPassFoundBadFrames_ ? RipProgress::UltraFoundBadFrames : 0);
        }
        listener_.OnProgress(stage, progress);
    };
    showProgress(shifted_.Frames.Start);
    // The first pass has nothing to repeat. Later ones would otherwise get the cached audio of the
    // pass before, which would add votes without confirming anything.
    if (passes_ > 1)
        EmptyCache({shifted_.Frames});
    for (int32_t start = shifted_.Frames.Start; start < shifted_.Frames.End; start += STRipBlock::Frames) {
        // Only the first pass adds blocks. Its steps match the blocks of the buffer, so each read
        // has its block ready for the votes.
        if (!buffer_.IsComplete())
            AddBlock();
        const int32_t end = std::min(start + STRipBlock::Frames, shifted_.Frames.End);
        ReadAndVote({start, end}, Voting::AllFrames);
        showProgress(end);
    }
    // A pass is clean if it turned no further frame bad; frames that were bad before do not
    // matter. The first pass has nothing to compare with, so it does not count.
    cleanPasses_ = passes_ > 1 && badFrames_ == badBefore ? cleanPasses_ + 1 : 0;
}

void clRipperSecure::ReadUltraPasses()
{
    // The first two passes are included. With a minimum of 4 and a finish after 3 clean passes,
    // clean passes 2, 3 and 4 end the loop after pass 4.
    while (passes_ < settings_.UltraMaxPasses && !IsOutOfTime() &&
           (passes_ < settings_.UltraMinPasses || cleanPasses_ < settings_.UltraFinishAfterCleanPasses)) {
        // passes_ is still the number of the previous pass, so pass 3 runs at 8, pass 4 at 16,
        // pass 5 at 4 and pass 6 at 8 again.
        if (settings_.UltraVarySpeed)
            reader_.Drive().SetSpeed(VariedSpeeds[(passes_ - 2) % std::ssize(VariedSpeeds)]);
        ReadPass(TrackStatus::UltraPasses);
    }
}

// Frames beyond the end of the disc, which an offset includes, count as good, too.
bool clRipperSecure::HasReadTrack()
{
    for (int32_t frame = shifted_.Frames.Start; frame < shifted_.Frames.End; ++frame)
        if (request_.Range.Contains(frame) && !VotesFor(frame).WasNeverRead())
            return true;
    return false;
}

void clRipperSecure::ReReadBadFrames()
{
    reader_.Drive().SetSpeed(settings_.RipSpeedSecureBad);
    std::vector<int32_t> openFrames;
    // A frame stays bad for good after one error, but it may already be settled by the votes of
    // the earlier passes. Only open frames are worth more reads.
    for (int32_t frame = shifted_.Frames.Start; frame < shifted_.Frames.End; ++frame)
        if (VotesFor(frame).IsOpen())
            openFrames.push_back(frame);
    const auto showProgress = [&](int round, int32_t flags) {
        const auto count =
            static_cast<int32_t>(std::min<size_t>(openFrames.size(), RipProgress::OpenFramesMask));
        listener_.OnProgress(TrackStatus::ReReading,
                             static_cast<int32_t>(int64_t{round} * 100 / settings_.MaxReReads) |
                                 count << RipProgress::OpenFramesShift | flags);
    };
    int round = 0;
    for (; round < settings_.MaxReReads && !openFrames.empty() && !IsOutOfTime(); ++round) {
        showProgress(round, 0);
        // The length is limited to one block because latestRead_ has no room for more. Settled
        // frames inside a joined range are read along but get no vote.
        const std::vector<FrameRange> ranges = ToRanges(openFrames, MaxGapToReadThrough, STRipBlock::Frames);
        EmptyCache(ranges);
        for (const FrameRange &frames : ranges)
            if (!IsOutOfTime())
                ReadAndVote(frames, Voting::OpenFrames);
        std::erase_if(openFrames, [this](int32_t frame) { return VotesFor(frame).IsSettled(); });
    }
    // After the last round, the only content that was read more than once is accepted, even without a lead of
    // five votes. If the time ran out before, there were too few reads for that.
    if (round == settings_.MaxReReads)
        std::erase_if(openFrames, [this](int32_t frame) { return VotesFor(frame).HasOneRepeatedContent(); });
    showProgress(round, openFrames.empty() ? 0 : RipProgress::GaveUp);
    SetUnrecoverable(std::move(openFrames));
}

void clRipperSecure::SetUnrecoverable(std::vector<int32_t> frames)
{
    // The frames have to be in ascending order, for ToRanges below and for the binary search in
    // the log. They are stored before the limit is checked, so that the log of an aborted rip can
    // count them.
    unrecoverable_ = std::move(frames);
    if (settings_.AbortAfterUnRecFrames > 0 && std::ssize(unrecoverable_) >= settings_.AbortAfterUnRecFrames)
        throw RipError(XStr::Printf(L"Ripping aborted, unrecoverable frames: %d", unrecoverable_.size()));
    if (!settings_.SecureInterpolate)
        return;
    // A straight line over more frames is an audible hole. Unclear audio sounds better, if there is any.
    constexpr int32_t maxBridged = 10;
    for (const FrameRange &range : ToRanges(unrecoverable_)) {
        std::vector<int32_t> bridged;
        // In a run of 10 frames or fewer, all are bridged. In a run of 12 with 2 that were never
        // read, only these 2 are, and the others keep their best read.
        for (int32_t frame = range.Start; frame < range.End; ++frame)
            if (range.Count() <= maxBridged || VotesFor(frame).WasNeverRead())
                bridged.push_back(frame);
        for (const FrameRange &gap : ToRanges(bridged))
            buffer_.Interpolate(gap);
    }
}

void clRipperSecure::ReadAndVote(FrameRange frames, Voting voting)
{
    // The audio goes to a separate buffer first, because a read may only replace the buffered
    // frame if the votes favour it.
    const std::vector<FrameState> states = Read(frames, latestRead_.data());
    for (int32_t i = 0; i < frames.Count(); ++i) {
        const int32_t frame = frames.Start + i;
        // This comes before frames without a vote are skipped, since they are in the cache as
        // well. Frames outside the disc's audio are left out.
        if (states[i] != FrameState::Failed && frame >= 0 && frame < reader_.Audio().End)
            cachedFrames_.push_back(frame);
        FrameVotes &votes = VotesFor(frame);
        if (voting == Voting::OpenFrames && !votes.IsOpen())
            continue;
        // Taking the old state out and adding the new one keeps the count right whether or not
        // this read changes the state.
        badFrames_ -= votes.IsBad();
        votes.Add(states[i], &latestRead_[i * CDBytesPerFrame], buffer_.Frame(frame));
        badFrames_ += votes.IsBad();
    }
    if (settings_.AbortAfterReRipFrames > 0 && badFrames_ >= settings_.AbortAfterReRipFrames)
        throw RipError(XStr::Printf(L"Ripping aborted, frames that have to be re-ripped: %d", badFrames_));
}

// The frame that was read last leaves the cache last, so checking that one is enough.
void clRipperSecure::EmptyCache(const std::vector<FrameRange> &toReRead)
{
    const auto last = std::ranges::find_if(cachedFrames_.rbegin(), cachedFrames_.rend(), [&](int32_t frame) {
        // The search finds the first range that ends after the frame, which is the only one that
        // can contain it. For the ranges 3 to 5 and 9 to 10, frame 5 leads to the second, which
        // does not contain it.
        const auto range = std::ranges::upper_bound(toReRead, frame, {}, &FrameRange::End);
        return range != toReRead.end() && range->Contains(frame);
    });
    // If none of these frames was read since the last call, there is nothing to evict. The flag is
    // never reset, so one failure casts doubt on the whole track.
    if (last != cachedFrames_.rend() && !cache_.Evict(toReRead, *last))
        cacheNotEmptied_ = true;
    cachedFrames_.clear();
}

TrackReadResult clRipperSecure::VerifyBuffer() const
{
    // The checksums are built anew from all buffered blocks, which stay in place for further
    // passes.
    TrackChecksums checksums = BeginChecksums();
    buffer_.Visit(
        [&](int64_t position, const RipBlockPointer &block) { checksums.Add(position, block->Audio); });
    return Verify(checksums);
}

// Where frames are unchecked, this includes one more than readResult counts, because the offset splits
// frames.
bool clRipperSecure::IsUnchecked(int32_t frame, const TrackReadResult &readResult) const
{
    const auto isWithin = [](int32_t distance, int32_t unchecked) {
        // With 5 unchecked frames, the distances 0 to 5 qualify, which are six frames; with 0,
        // none does.
        return unchecked > 0 && distance <= unchecked;
    };
    return isWithin(frame - shifted_.Frames.Start, readResult.UncheckedAtStart) ||
           isWithin(shifted_.Frames.End - frame - 1, readResult.UncheckedAtEnd);
}

// Reads the frames again that the matching checksum does not include. Returns whether all reads agreed.
bool clRipperSecure::ConfirmUncheckedFrames(const TrackReadResult &readResult)
{
    const FrameRange track = shifted_.Frames;
    std::vector<int32_t> unchecked;
    for (int32_t frame = track.Start; frame < track.End; ++frame)
        if (IsUnchecked(frame, readResult))
            unchecked.push_back(frame);
    const std::vector<FrameRange> ranges = ToRanges(unchecked);
    EmptyCache(ranges);
    for (const FrameRange &frames : ranges)
        ReadAndVote(frames, Voting::AllFrames);
    // The first pass already gave these frames a vote, so one more read is enough to expose a
    // difference. An error in either read also makes a frame bad. Without unchecked frames the
    // result is true.
    return std::ranges::none_of(unchecked, [this](int32_t frame) { return VotesFor(frame).IsBad(); });
}

bool clRipperSecure::IsOutOfTime() const
{
    // The limit is in minutes and counts from the creation of the object, including the spin-up. 0
    // turns it off.
    return settings_.AbortAfterTime > 0 && watch_.elapsed() >= settings_.AbortAfterTime * 60.0;
}

// Counts the samples of the track that are only silent because the drive could not read beyond the disc's
// audio.
int64_t clRipperSecure::CountSilentSamples() const
{
    int64_t bytes = 0;
    for (const int32_t frame : reader_.SilentFrames) {
        const int64_t start = int64_t{frame - shifted_.Frames.Start} * CDBytesPerFrame - shifted_.Skip;
        const int64_t end = std::min(start + CDBytesPerFrame, shifted_.Bytes);
        // Only the part of a frame that lies within the track counts. With a Skip of 352, a silent
        // first frame runs from -352 to 2000 and adds 2000 bytes, or 500 samples. A frame entirely
        // outside adds 0.
        bytes += std::max<int64_t>(end - std::max<int64_t>(start, 0), 0);
    }
    return bytes / CDBytesPerSample;
}

void clRipperSecure::WriteLogSection(const XStr &conclusion, const RipResult &result)
{
    XStrList lines;
    lines.Add(XStr::Printf(L"%s: LBA %d to %d   Passes: %d", request_.Name, request_.Range.Start,
                           request_.Range.End - 1, passes_));
    if (badFrames_ > 0)
        lines.Add(XStr::Printf(L"\tBad frames: %d   Unrecoverable: %d", badFrames_, unrecoverable_.size()));
    for (int32_t frame = shifted_.Frames.Start; frame < shifted_.Frames.End; ++frame) {
        if (!settings_.LogBadFrames || !VotesFor(frame).IsBad())
            continue;
        const FrameVotes &votes = VotesFor(frame);
        // A frame can be unconfirmed when the work ended before the re-reading, for example after
        // an error, or when the checksum matched after the first pass although a read was flagged.
        const wchar_t *const outcome = std::ranges::binary_search(unrecoverable_, frame) ? L"Unrecoverable"
                                       : votes.IsSettled() || votes.HasOneRepeatedContent()
                                           ? L"Recovered"
                                           : L"Not confirmed";
        // The offset may place a frame before the start of the track; its time is shown as 0.
        const CDTime time = LBAToMSF(std::max(frame - request_.Range.Start, 0), false);
        lines.Add(XStr::Printf(L"\tFrame %d (at %d:%02d of the track): %s after %d reads", frame,
                               time.Minutes, time.Seconds, outcome, votes.Reads()));
    }
    if (cacheNotEmptied_)
        lines.Add(L"\tThe drive's cache could not be emptied, so repeated reads confirm nothing.");
    if (const int64_t silent = CountSilentSamples(); silent > 0)
        lines.Add(XStr::Printf(L"\tSamples at the %s that the drive could not read, and that are silent: %d",
                               settings_.SampleOffset < 0 ? L"start" : L"end", silent));
    lines.Add(L"\t" + conclusion);
    listener_.OnLogSection(lines, result);
}
