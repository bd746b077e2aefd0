/*
 * Reads a track block by block in a single pass, delivering each block and updating the checksums
 * as it goes. The first failed frame throws, so the disc check and the verification run only after
 * the whole track was read.
 */
#include "cdrip/methods/burst.h"

#include <algorithm>

TrackReadResult clRipperBurst::Rip()
{
    PrepareVerification();
    reader_.AttemptsPerFrame = 3;
    reader_.StopsAtFailure = true;
    TrackChecksums checksums = BeginChecksums();
    while (!buffer_.IsComplete()) {
        const FrameRange frames = AddBlock();
        const std::vector<FrameState> states = Read(frames, buffer_.Frame(frames.Start));
        if (const auto failed = std::ranges::find(states, FrameState::Failed); failed != states.end()) {
            const auto frame = static_cast<int32_t>(frames.Start + (failed - states.begin()));
            // The time counts from the start of the track, the LBA from that of the disc: frame
            // 14575 of a track starting at 10000 is 4575 frames, or 61 seconds, in. Frames before
            // the start count as 0.
            const CDTime time = LBAToMSF(std::max(frame - request_.Range.Start, 0), false);
            throw RipError(XStr::Printf(L"The disc can't be read at %d:%02d of the track (LBA %d). A rip "
                                        L"with Secure or DbD (Options > Ripping Method) may help.",
                                        time.Minutes, time.Seconds, frame));
        }
        Deliver(frames.End, &checksums);
        listener_.OnProgress(TrackStatus::Ripping, PercentAt(frames.End));
    }
    CheckDisc();
    return VerifyOnePass(checksums);
}
