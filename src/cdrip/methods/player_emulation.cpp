#include "cdrip/methods/player_emulation.h"

ReadStatistics clRipperCopyProtected::Rip()
{
    reader_.UseC2 = settings_.DbDInterpolate;
    TrackChecksums checksums = BeginChecksums();
    int32_t goodEnd = shifted_.Frames.Start;   // the frames from here on wait for a good one behind them
    int32_t bridged = 0;
    const auto bridgeUpTo = [&](int32_t frame) {
        buffer_.Interpolate({goodEnd, frame});
        bridged += frame - goodEnd;
    };
    while (!buffer_.IsComplete()) {
        const FrameRange frames = AddBlock();
        const std::vector<FrameState> states = Read(frames, buffer_.Frame(frames.Start));
        for (int32_t frame = frames.Start; frame < frames.End; ++frame) {
            if (states[frame - frames.Start] == FrameState::Good) {
                bridgeUpTo(frame);
                goodEnd = frame + 1;
            }
        }
        Deliver(goodEnd - 1, &checksums);   // the last good frame may be where a line starts
        listener_.OnProgress(TrackStatus::Ripping, PercentAt(frames.End));
    }
    bridgeUpTo(shifted_.Frames.End);
    CheckDisc();
    if (bridged == shifted_.Frames.Count())
        throw RipError(request_.Name + L": No frame could be read");
    Deliver(shifted_.Frames.End, &checksums);
    if (bridged > 0)
        listener_.OnInformation(XStr::Printf(L"Unreadable frames that were interpolated: %d", bridged));
    ReadStatistics statistics = Verify(checksums);
    statistics.Result.BridgedFrames = bridged;
    return statistics;
}
