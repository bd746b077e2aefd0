#include "cdrip/methods/player_emulation.h"

TrackReadResult clRipperCopyProtected::Rip()
{
    PrepareVerification();
    reader_.UseC2 = settings_.DbDInterpolate;
    TrackChecksums checksums = BeginChecksums();
    int32_t lastGoodEnd = shifted_.Frames.Start;   // later frames are interpolated when a good one follows
    int32_t interpolated = 0;
    bool hasUnreadFrames = false;
    bool hasReadTrack = false;   // frames beyond the end of the disc count as good, too
    const auto interpolateUpTo = [&](int32_t frame) {
        buffer_.Interpolate({lastGoodEnd, frame});
        interpolated += frame - lastGoodEnd;
    };
    while (!buffer_.IsComplete()) {
        const FrameRange frames = AddBlock();
        const std::vector<FrameState> states = Read(frames, buffer_.Frame(frames.Start));
        for (int32_t frame = frames.Start; frame < frames.End; ++frame) {
            if (states[frame - frames.Start] == FrameState::Good) {
                interpolateUpTo(frame);
                lastGoodEnd = frame + 1;
                hasReadTrack = hasReadTrack || request_.Range.Contains(frame);
            }
        }
        hasUnreadFrames = hasUnreadFrames || std::ranges::find(states, FrameState::Failed) != states.end();
        Deliver(lastGoodEnd - 1, &checksums);   // an interpolation may start from the last good frame
        listener_.OnProgress(TrackStatus::Ripping, PercentAt(frames.End));
    }
    interpolateUpTo(shifted_.Frames.End);
    CheckDisc();
    if (!hasReadTrack)
        throw RipError(L"No frame could be read");
    Deliver(shifted_.Frames.End, &checksums);
    if (interpolated > 0)
        listener_.OnInformation(XStr::Printf(L"Unreadable frames that were interpolated: %d", interpolated));
    TrackReadResult readResult = VerifyOnePass(checksums);
    readResult.VerifiedTrack = 0;   // interpolated audio must not get into the database
    readResult.Result.InterpolatedFrames = readResult.FaultyFrames = interpolated;
    readResult.HasUnreadFrames = hasUnreadFrames;
    return readResult;
}
