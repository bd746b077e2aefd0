/*
 * Turns a range of audio into the frames that a drive with a read offset has to deliver, and reads
 * them. Read sends commands for several frames at once through Send, and falls back to
 * ReadSingleFrame when a command fails. IsNeeded decides there whether an unreadable frame is an
 * error or just silence. Send can switch UseC2 off during a read, and it then stays off for later
 * commands.
 */
#include "cdrip/methods/shifted_reader.h"

#include "cdrip/drive/tables.h"

#include <algorithm>

using ReadStatus = clCDDA::ReadStatus;

ShiftedRange::ShiftedRange(FrameRange range, int32_t sampleOffset)
{
    // The remainder is brought into the range 0 to 587 for negative offsets, too, so that Skip is
    // never negative. An offset of -30 gives remainder 558 and wholeFrames -1: reading starts one
    // frame earlier and skips 2232 bytes, and the additional last frame brings End back to that of
    // the range.
    const int32_t remainder = (sampleOffset % CDSamplesPerFrame + CDSamplesPerFrame) % CDSamplesPerFrame;
    const auto wholeFrames = static_cast<int32_t>((int64_t{sampleOffset} - remainder) / CDSamplesPerFrame);
    Frames = {range.Start + wholeFrames, range.End + wholeFrames + (remainder != 0)};
    Skip = remainder * CDBytesPerSample;
    Bytes = int64_t{range.Count()} * CDBytesPerFrame;
}

ShiftedReader::ShiftedReader(const CDDADrive &drive, const STMetaCDTOCs &tocs, FrameRange range,
                             const RipSettings &settings)
    : drive_(drive.node()), range_(range), tracks_(AudioTrackRanges(tocs)),
      audio_(tracks_.empty() ? FrameRange() : FrameRange{tracks_.front().Start, tracks_.back().End}),
      sampleOffset_(settings.SampleOffset), overRead_(settings.OverRead)
{
    drive_.ExpectDisc(tocs.CDTocRawLBA);
    drive_.SetSpeed(settings.RipSpeed);
    if (settings.UseC2Safe)
        drive_.UseSmallTransfers();
}

std::vector<FrameState> ShiftedReader::Read(FrameRange frames, uint8_t *audio)
{
    // Read can return early, and the frames it did not reach must then count as failed.
    std::vector<FrameState> states(frames.Count(), FrameState::Failed);
    for (int32_t start = frames.Start, end; start < frames.End; start = end) {
        const auto audioOf = [&](int32_t frame) { return audio + (frame - frames.Start) * CDBytesPerFrame; };
        const bool isInside = start >= 0 && start < audio_.End;
        // Frames outside the audio are requested one at a time, so that a failure there cannot
        // affect a command with audio in it.
        end = isInside ? std::min({start + clCDDA::FramesPerCommand, frames.End, audio_.End}) : start + 1;
        if (isInside && Send({start, end}, audioOf(start), &states[start - frames.Start]) == ReadStatus::Done)
            continue;
        for (int32_t frame = start; frame < end; ++frame) {
            states[frame - frames.Start] = ReadSingleFrame(frame, audioOf(frame));
            if (StopsAtFailure && states[frame - frames.Start] == FrameState::Failed)
                return states;
        }
    }
    return states;
}

XMem ShiftedReader::ReadShifted(FrameRange range)
{
    const ShiftedRange shifted(range, sampleOffset_);
    XMem audio(static_cast<size_t>(shifted.Frames.Count()) * CDBytesPerFrame);
    Read(shifted.Frames, audio.data());
    return XMem(audio.begin() + shifted.Skip, audio.begin() + shifted.Skip + shifted.Bytes);
}

ReadStatus ShiftedReader::Send(FrameRange frames, uint8_t *audio, FrameState *states)
{
    OnPoll();
    bool flags[clCDDA::FramesPerCommand] = {};
    ReadStatus status = drive_.ReadFrames(frames, audio, UseC2 ? flags : nullptr);
    // Drives refuse C2 pointers, but also frames that are not audio. If the same read works without C2
    // pointers, those were the reason.
    if (status == ReadStatus::Refused && UseC2) {
        status = drive_.ReadFrames(frames, audio);
        // If the read fails without C2 pointers, too, they were not the reason, and UseC2 stays
        // on.
        C2WasRefused = status == ReadStatus::Done;
        UseC2 = !C2WasRefused;
    }
    if (status == ReadStatus::Done)
        for (int32_t i = 0; i < frames.Count(); ++i)
            states[i] = flags[i] ? FrameState::Flagged : FrameState::Good;
    return status;
}

FrameState ShiftedReader::ReadSingleFrame(int32_t frame, uint8_t *audio)
{
    const bool isInside = frame >= 0 && frame < audio_.End;
    // A frame that is not needed gets one attempt at most, and none if it lies outside the audio
    // and overRead_ is off.
    const int attempts = IsNeeded(frame) ? AttemptsPerFrame : isInside || overRead_ ? 1 : 0;
    for (int attempt = 0; attempt < attempts; ++attempt)
        if (FrameState state{}; Send({frame, frame + 1}, audio, &state) == ReadStatus::Done)
            return state;
    std::fill_n(audio, CDBytesPerFrame, 0);
    if (IsNeeded(frame))
        return FrameState::Failed;
    // Without an attempt, the drive was not asked, so the frame does not belong in this list.
    if (attempts > 0)
        SilentFrames.insert(frame);
    return FrameState::Good;
}

// Frames outside the range and the audio tracks are only requested because of the offset, and not every drive
// can read them. They are replaced by silence without an error.
bool ShiftedReader::IsNeeded(int32_t frame) const
{
    const auto contains = [frame](const FrameRange &range) { return range.Contains(frame); };
    return frame < audio_.End && (contains(range_) || std::ranges::any_of(tracks_, contains));
}
